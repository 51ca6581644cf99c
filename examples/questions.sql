-- Which books are long?
select Title, Pages from Book where Pages > 500 order by Pages desc;

-- Who wrote what? The pointer in Book joins the two tables.
select Name, Title, Year from Author, Book where Country = 'England' order by Year;

-- How many books and pages are there of each author?
select Name, Count(*), Sum(Pages) from Author, Book group by Name;

-- Which titles begin with J, or have "and" in them?
select Title from Book where Title regex '^J|\band\b';

-- Who still has which book?
select Reader, Lent, Title from Loan, Book where Returned is null order by Reader;

