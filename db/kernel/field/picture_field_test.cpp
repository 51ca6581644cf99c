/*
 * Builds bitmaps in memory, sends them through the JPEG coder and back, and compares single pixels
 * within a tolerance, because the coding loses detail. The coder tests cover depths, refused
 * headers and damaged images. The field tests then store such images in a BLOB and check the
 * header around them, once for each byte order of the database.
 */
#include "db/kernel/field/picture_field.h"

#include <cstdlib>
#include <random>

#include "db/kernel/field/field_test_support.h"
#include "db/kernel/field/jpeg_coder.h"

namespace {

using Bytes = std::vector<u8>;

struct Color {
  u8 red, green, blue;
};

// The layout is that of a Windows bitmap header of 40 bytes: size, width, height, planes, bits per
// pixel and, at 32, the number of palette entries. What isn't set stays 0, which at 16 means
// uncompressed. Palette entries are 4 bytes with blue first. The caller appends the pixels.
Bytes MakeHeader(u32 width, u32 height, u16 bitsPerPixel, const std::vector<Color>& palette = {}) {
  Bytes dib(40);
  Store<u32>(&dib[0], 40);
  Store<u32>(&dib[4], width);
  Store<u32>(&dib[8], height);
  Store<u16>(&dib[12], 1);
  Store<u16>(&dib[14], bitsPerPixel);
  Store<u32>(&dib[32], static_cast<u32>(palette.size()));
  for (const Color& color : palette) dib.insert(dib.end(), {color.blue, color.green, color.red, 0});
  return dib;
}

// Of a decoded bitmap; rows count from the top.
Color ColorAt(const Bytes& dib, u32 x, u32 y) {
  const FBL_DibInfo info = AnalyseDib(dib.data());
  // Rows are stored from the bottom up, so the top row is the last one. The factor 3 holds for 24
  // bits per pixel, which is what JpegToDib returns.
  const u8* const pixel = &dib[info.pixelsAt + (info.height - 1 - y) * info.stride + 3 * x];
  return {pixel[2], pixel[1], pixel[0]};
}

void ExpectNear(const Color& found, const Color& expected, int tolerance = 12) {
  EXPECT_LE(std::abs(found.red - expected.red), tolerance);
  EXPECT_LE(std::abs(found.green - expected.green), tolerance);
  EXPECT_LE(std::abs(found.blue - expected.blue), tolerance);
}

// Smooth colours, which a JPEG image keeps nearly as they are.
Bytes MakePicture(u32 width, u32 height) {
  Bytes dib = MakeHeader(width, height, 24);
  // Each row is filled up to a multiple of 4 bytes: 5 pixels take 15 bytes and a stride of 16.
  const u32 stride = (width * 3 + 3) / 4 * 4;
  dib.resize(40 + stride * height);
  for (u32 y = 0; y < height; ++y) {
    for (u32 x = 0; x < width; ++x) {
      u8* const pixel = &dib[40 + (height - 1 - y) * stride + 3 * x];
      pixel[0] = 200;
      pixel[1] = static_cast<u8>(255 * y / height);
      pixel[2] = static_cast<u8>(255 * x / width);
    }
  }
  return dib;
}

// Every depth draws a picture of 16 x 2 blocks of 8 x 8 pixels, alternately of two colours.
TEST(JpegCoderTest, TakesEveryDepth) {
  // The colour changes lie on the borders of the 8 x 8 blocks that JPEG codes separately, so they
  // hardly blur. The 0 used for dark at 16 bits is within the tolerance of 7. The palette at 24
  // bits isn't used for colours but has to be skipped to reach the pixels.
  constexpr Color kLight{255, 255, 255}, kDark{7, 7, 7};
  const std::vector<Color> two = {kDark, kLight};
  const struct {
    u16 bitsPerPixel;
    std::vector<Color> palette;
    Bytes dark, light;  // 8 pixels
  } kCases[] = {
      {1, two, {0x00}, {0xFF}},
      {4, two, Bytes(4, 0x00), Bytes(4, 0x11)},
      {8, two, Bytes(8, 0), Bytes(8, 1)},
      {8, two, Bytes(8, 0), Bytes(8, 200)},  // beyond the table
      {16, {}, Bytes(16, 0), Bytes(16, 0xFF)},
      {24, {}, Bytes(24, 7), Bytes(24, 255)},
      {24, two, Bytes(24, 7), Bytes(24, 255)},
      {32, {}, Bytes(32, 7), Bytes(32, 255)},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.bitsPerPixel);
    Bytes dib = MakeHeader(128, 16, test.bitsPerPixel, test.palette);
    // Here y counts from the bottom, so the lower left block is dark. At 128 pixels every depth
    // gives rows that are a multiple of 4 bytes, and no padding is needed.
    for (u32 y = 0; y < 16; ++y) {
      for (u32 block = 0; block < 16; ++block) {
        const Bytes& pixels = (block + y / 8) % 2 == 0 ? test.dark : test.light;
        dib.insert(dib.end(), pixels.begin(), pixels.end());
      }
    }
    EXPECT_EQ(AnalyseDib(dib.data()).size, dib.size());
    const Bytes decoded = JpegToDib(DibToJpeg(dib, 100));
    ASSERT_FALSE(decoded.empty());
    EXPECT_EQ(AnalyseDib(decoded.data()).bitsPerPixel, 24u);
    EXPECT_EQ(AnalyseDib(decoded.data()).size, decoded.size());
    // Rows count from the bottom.
    ExpectNear(ColorAt(decoded, 4, 12), kDark);
    ExpectNear(ColorAt(decoded, 12, 12), kLight);
    ExpectNear(ColorAt(decoded, 4, 4), kLight);

    // A bitmap that is a single byte too short for its header is refused.
    dib.pop_back();
    EXPECT_TRUE(DibToJpeg(dib, 100).empty());
  }
}

TEST(JpegCoderTest, RefusesWhatIsNoBitmap) {
  const Bytes good = MakePicture(4, 4);
  // Shows that the unchanged bitmap is accepted, so each refusal below comes from the one value
  // replaced.
  ASSERT_FALSE(DibToJpeg(good, 50).empty());
  const struct {
    // Several values would pass if sizes were computed in 32 bits: a height of 0x40000000 times
    // the stride 12 wraps to 0, and 0x3FFFFFFF palette entries of 4 bytes plus the header wrap to
    // 36. The height 0xFFFFFFFC is -4, a bitmap with its top row first. 0x20001 means 1 plane and
    // 2 bits per pixel.
    u32 offset, value;
  } kCases[] = {{0, 12}, {4, 0},           {4, 0x80000000}, {4, 0x7FFFFFFF},
                {8, 0},  {8, 0xFFFFFFFC},  {8, 0x40000000}, {12, 0x20001},
                {16, 1}, {32, 0xFFFFFFFF}, {32, 0x3FFFFFFF}};
  for (const auto& test : kCases) {
    Bytes bad = good;
    Store<u32>(&bad[test.offset], test.value);
    EXPECT_TRUE(DibToJpeg(bad, 50).empty()) << test.offset << ' ' << test.value;
  }
  EXPECT_TRUE(DibToJpeg({}, 50).empty());
  EXPECT_TRUE(DibToJpeg(std::span(good).first(39), 50).empty());
  // Wider than a JPEG image can be.
  Bytes wide = MakeHeader(70000, 1, 1);
  // Adds more bytes than the palette and the row need, so that the width is the reason for the
  // refusal and not a lack of data.
  wide.resize(wide.size() + 8 + 70000 / 8 + 4);
  EXPECT_TRUE(DibToJpeg(wide, 50).empty());
}

TEST(JpegCoderTest, DecodesDamagedImagesAsFarAsTheyGo) {
  const Bytes jpeg = DibToJpeg(MakePicture(200, 160), 80);
  const Bytes whole = JpegToDib(jpeg);
  ExpectNear(ColorAt(whole, 100, 40), {127, 63, 200});

  // The size comes from the header of the image, so a cut image still decodes to the full bitmap.
  // Pixels well before the cut must be exactly the same, hence the tolerance 0.
  const Bytes half = JpegToDib(std::span(jpeg).first(jpeg.size() * 2 / 3));
  ASSERT_EQ(half.size(), whole.size());
  ExpectNear(ColorAt(half, 20, 8), ColorAt(whole, 20, 8), 0);

  EXPECT_TRUE(JpegToDib({}).empty());
  EXPECT_TRUE(JpegToDib(std::span(jpeg).first(20)).empty());
  EXPECT_TRUE(JpegToDib(Bytes(1000, 'x')).empty());
  // The fixed seed repeats the same damage in every run.
  std::mt19937 random(2);
  int refused = 0;
  for (int round = 0; round < 300; ++round) {
    Bytes damaged = jpeg;
    // Mostly in the tables at the start. Its size stays: large ones only take time.
    for (int i = 0; i < 3; ++i) {
      const u32 at = random() % (random() % 2 == 0 ? 620 : jpeg.size());
      if (at < 150 || at > 180) damaged[at] = static_cast<u8>(random());
    }
    // About a quarter of the rounds also cut the image at a random length.
    damaged.resize(random() % 4 == 0 ? random() % jpeg.size() : jpeg.size());
    refused += JpegToDib(damaged).empty();
  }
  // Both results must occur: if nearly all images were refused or accepted, the rounds would test
  // just one way through the decoder.
  EXPECT_GT(refused, 30);
  EXPECT_LT(refused, 290);
}

class PictureFieldTest : public testing::TestWithParam<u8> {
 protected:
  // The order matters: the table is built on the database and the field is added to the table.
  TestDataBase database{GetParam()};
  TestTable table{database};
  BF_Picture& field = table.Add<BF_Picture>("Picture", 0);

  Bytes Stored() {
    Bytes value(field.GetDataSize());
    field.ReadData(value.data(), static_cast<u32>(value.size()), 0);
    return value;
  }
};

TEST_P(PictureFieldTest, KeepsPicturesAsJpeg) {
  const bool isSwapped = GetParam() == 1;
  const Bytes picture = MakePicture(60, 20);
  EXPECT_TRUE(field.GetPicture().empty());
  // A quality of 150 counts as 100, so the stored image must equal one coded with 100.
  EXPECT_TRUE(field.SetPicture(picture, 150));
  const Bytes value = Stored();
  const Bytes jpeg = DibToJpeg(picture, 100);
  EXPECT_EQ(field.GetJPEG(), jpeg);
  ASSERT_EQ(value.size(), jpeg.size() + 18);
  EXPECT_EQ(LoadStored<u32>(&value[0], isSwapped), 20u);
  // The length counts what follows its own word: 18 bytes of header less the first 8, plus the
  // image.
  EXPECT_EQ(LoadStored<u32>(&value[4], isSwapped), jpeg.size() + 10);
  // Compared in the byte order of the machine for both databases, since this part of the header
  // isn't swapped. The zeros are the 4 empty bytes; then come height and width.
  const u16 rest[] = {static_cast<u16>(jpeg.size()), 0, 0, 20, 60};
  EXPECT_EQ(std::memcmp(&value[8], rest, 10), 0);
  ExpectNear(ColorAt(field.GetPicture(), 30, 10), {127, 127, 200});

  EXPECT_FALSE(field.SetPicture(Bytes(100), 50));
  // A refused bitmap must leave the former value untouched.
  EXPECT_EQ(Stored(), value);
  field.SetFlag(kCompressed, true);
  table.AddRecord();
  table.Reopen();
  table.GoTo(1);
  EXPECT_EQ(table.Get<BF_Picture>(1).GetJPEG(), jpeg);
}

TEST_P(PictureFieldTest, FindsTheImageBehindItsHeader) {
  // The low bytes of this length are those that begin an image.
  Bytes jpeg(0xD8FF, 'x');
  jpeg[0] = 0xFF;
  jpeg[1] = 0xD8;
  field.PutJPEG(jpeg.data(), static_cast<u32>(jpeg.size()));
  EXPECT_EQ(field.GetJPEG(), jpeg);
  field.PutJPEG("no image", 8);
  EXPECT_TRUE(field.GetJPEG().empty());
  EXPECT_TRUE(field.GetPicture().empty());
  // Just the first two words are stored, with a length far beyond the data. The value is too short
  // to hold an image and gives none.
  field.WriteData("\x14\0\0\0\xFF\xFF\xFF\xFF", 8, 0);
  EXPECT_TRUE(field.GetJPEG().empty());
}

INSTANTIATE_TEST_SUITE_P(ByteOrders, PictureFieldTest, testing::Values(u8{2}, u8{1}));

}  // namespace
