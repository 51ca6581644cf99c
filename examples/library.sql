-- A small library: authors, their books, and who has borrowed them.

create table Author (
  Name    VarChar(80) indexed,
  Country VarChar(40),
  Born    Short
);

-- A pointer field leads to one record of another table.
create table Book (
  Title  VarChar(120) indexed,
  Year   Short,
  Pages  Short,
  Author ObjectPtr references Author on delete cascade
);

create table Loan (
  Reader   VarChar(40) indexed,
  Lent     Date,
  Returned Date,
  Book     ObjectPtr references Book on delete restrict
);

insert into Author values ('Jane Austen', 'England', 1775);
insert into Author values ('Charlotte Brontë', 'England', 1816);
insert into Author values ('Herman Melville', 'United States', 1819);
insert into Author values ('Jules Verne', 'France', 1828);
insert into Author values ('Selma Lagerlöf', 'Sweden', 1858);

-- A record is known by its number, its RecID: Jane Austen is 1, Charlotte Brontë 2.
insert into Book values ('Sense and Sensibility', 1811, 409, 1);
insert into Book values ('Pride and Prejudice', 1813, 432, 1);
insert into Book values ('Emma', 1815, 474, 1);
insert into Book values ('Jane Eyre', 1847, 532, 2);
insert into Book values ('Villette', 1853, 573, 2);
insert into Book values ('Moby-Dick', 1851, 635, 3);
insert into Book values ('Journey to the Center of the Earth', 1864, 183, 4);
insert into Book values ('Around the World in Eighty Days', 1872, 252, 4);
insert into Book values ('The Wonderful Adventures of Nils', 1906, 540, 5);

-- Dates are written month/day/year.
insert into Loan values ('Ada', '03/02/2026', '03/20/2026', 4);
insert into Loan values ('Ada', '03/20/2026', NULL, 6);
insert into Loan values ('Ben', '03/11/2026', '04/01/2026', 8);
insert into Loan values ('Cleo', '03/15/2026', NULL, 2);
insert into Loan values ('Cleo', '03/15/2026', NULL, 7);
