/**
 * Simulates the service that reads menus from photos. It always returns one of these: a café's menu for several photos,
 * with its categories spread over them; a warung's for a single photo; and a partly readable one if all photos have
 * hardly any bytes.
 */

interface Page {
  bytes: number
}

/** Photos below this size are hardly readable. */
const BLURRED_BYTES = 20_000

const CONFIDENT = { name: 0.98, price: 0.97 }
/**
 * The price stays as printed, such as '25', 'Rp 25.000,-' or '22rb', and is null when `sizes`
 * carries the prices. `fields` is spread last, so a `confidence` in it replaces `CONFIDENT`: the
 * price of Young coconut gets 0.61 instead of 0.97.
 */
const dish = (name: string, price: unknown, fields: object = {}) => ({ name, price, confidence: CONFIDENT, ...fields })
const sizes = (small: unknown, large: unknown) => [
  { name: 'Regular', price: small },
  { name: 'Large', price: large },
]

const MILK = {
  name: 'Milk',
  selection: 'single',
  min: 1,
  max: 1,
  options: [{ name: 'Fresh milk' }, { name: 'Oat milk', price: '8' }, { name: 'Coconut milk', price: '5' }],
}
const EXTRAS = {
  name: 'Extras',
  selection: 'multiple',
  max: 3,
  options: [
    { name: 'Poached egg', price: '12' },
    { name: 'Avocado', price: '18' },
    { name: 'Smoked salmon', price: '35' },
  ],
}

/** Prices in thousands, and tax on top, as the cafés of Sanur print them. */
const CAFE = {
  mentions: ['All prices in thousand rupiah', 'Prices ++ 10% tax & 5% service'],
  categories: [
    {
      name: 'Coffee',
      items: [
        dish('Espresso', '25'),
        dish('Long black', '28'),
        dish('Flat white', null, { sizes: sizes('35', '42'), optionGroups: [MILK] }),
        dish('Cappuccino', null, { sizes: sizes('35', '42'), optionGroups: [MILK] }),
        dish('Café latte', null, { sizes: sizes('35', '42'), optionGroups: [MILK] }),
        dish('Es kopi susu gula aren', '32', { tags: ['Best seller'] }),
        dish('Cold brew', '38', { description: 'Kintamani beans, 18 hours' }),
        dish('Affogato', '42'),
      ],
    },
    {
      name: 'Tea & juice',
      items: [
        dish('Jasmine tea', '22'),
        dish('Lemongrass ginger tea', '25'),
        dish('Iced lemon tea', '26'),
        dish('Orange juice', '35'),
        dish('Watermelon juice', '30'),
        dish('Young coconut', '30', { confidence: { name: 0.95, price: 0.61 } }),
        dish('Jamu kunyit asam', '28'),
      ],
    },
    {
      name: 'Breakfast',
      note: 'Served until 3 pm',
      items: [
        dish('Avocado toast', '68', { optionGroups: [EXTRAS] }),
        dish('Eggs benedict', '78', { optionGroups: [EXTRAS] }),
        dish('Smoothie bowl', '65', { description: 'Dragon fruit, granola, banana', tags: ['Vegan'] }),
        dish('Banana pancakes', '58'),
        dish('Nasi goreng kampung', '62', { tags: ['Spicy'] }),
        dish('Bubur ayam', '48'),
        dish('Granola & yoghurt', '55'),
      ],
    },
    {
      name: 'Lunch',
      items: [
        dish('Gado-gado', '55', { tags: ['Vegetarian'] }),
        dish('Chicken satay', '72'),
        dish('Beef burger', '98', { optionGroups: [EXTRAS] }),
        dish('Fish tacos', '85'),
        dish('Soto ayam', '58'),
        dish('Caesar salad', '72', { confidence: { name: 0.66, price: 0.9 } }),
      ],
    },
    {
      name: 'Cakes',
      items: [dish('Carrot cake', '45'), dish('Banana bread', '35'), dish('Croissant', '32'), dish('Espresso', '25')],
    },
  ],
}

/**
 * Has neither `min` nor `max`, and its options have no prices, so whoever takes in the menu has to
 * cope with a group that tells only its kind of selection.
 */
const SPICE = {
  name: 'Level pedas',
  selection: 'single',
  options: [{ name: 'Tidak pedas' }, { name: 'Sedang' }, { name: 'Pedas' }],
}

/**
 * Both categories name page 0 themselves, since this menu is returned as it stands, and only for a
 * single photo. It mixes two ways of writing prices.
 */
const WARUNG = {
  mentions: ['Harga sudah termasuk pajak'],
  categories: [
    {
      name: 'Makanan',
      page: 0,
      items: [
        dish('Nasi campur ayam', 'Rp 25.000,-'),
        dish('Nasi campur ikan', 'Rp 28.000,-'),
        dish('Nasi goreng', '22rb', { optionGroups: [SPICE] }),
        dish('Mie goreng', '22rb', { optionGroups: [SPICE] }),
        dish('Ayam betutu', 'Rp 45.000,-'),
        dish('Sate lilit (5 tusuk)', 'Rp 30.000,-'),
        dish('Tipat cantok', 'Rp 15.000,-'),
        dish('Lawar ayam', 'Rp 20.000,-'),
      ],
    },
    {
      name: 'Minuman',
      page: 0,
      items: [
        dish('Es teh', '5rb'),
        dish('Es jeruk', '8rb'),
        dish('Kopi Bali', '7rb'),
        dish('Es daluman', '10rb'),
        dish('Air mineral', 'Rp 5.000,-'),
      ],
    },
  ],
}

const UNCERTAIN = { name: 0.42, price: 0.38 }
/**
 * Each row has another kind of trouble: a lost digit in '2?.000', an empty name, a word in place
 * of a price, a price in dollars, and a name with a confidence of only 0.65. The two mentions also
 * disagree about tax.
 */
const BAD_PHOTO = {
  mentions: ['harga nett', '+ tax'],
  categories: [
    {
      name: 'M kanan',
      page: 0,
      confidence: 0.5,
      items: [
        dish('Nasi g reng', '2?.000', { confidence: UNCERTAIN }),
        dish('', '18.000', { confidence: UNCERTAIN }),
        dish('Ikan bakar', 'tanya', { confidence: { name: 0.9, price: 0.2 } }),
        dish('Bir Bintang', '$4', { confidence: { name: 0.88, price: 0.8 } }),
        dish('Es campur', '15.000', { confidence: { name: 0.65, price: 0.9 } }),
      ],
    },
  ],
}

/** Categories name the photo that they are on. */
export function transcribeMenu(pages: readonly Page[]): object {
  // One photo of 20,000 bytes or more is enough to get past this line. An empty list isn't, since
  // `every` is true for it, so there is at least one page below.
  if (pages.every(({ bytes }) => bytes < BLURRED_BYTES)) return BAD_PHOTO
  if (pages.length === 1) return WARUNG
  const { categories } = CAFE
  // Spreads the categories evenly and in order. The five categories on two photos give 0, 0.4,
  // 0.8, 1.2 and 1.6, so pages 0, 0, 0, 1 and 1. The index stays below the number of categories,
  // so the result stays below the number of photos. With more photos than categories, some photos
  // get none.
  const findPage = (index: number) => Math.floor((index * pages.length) / categories.length)
  // Copies each category to add its page, since `CAFE` is shared by all calls and the pages depend
  // on the number of photos.
  return { ...CAFE, categories: categories.map((category, index) => ({ ...category, page: findPage(index) })) }
}
