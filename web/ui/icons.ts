/*
 * Turns the name of an icon into an inline SVG drawing. Small helpers and shared outlines build
 * path strings once, while the module loads, so a constant has to stand above whatever is built
 * from it. A table then maps names to these strings, and several names may share one outline: a
 * change to such a constant shows under all of them. The functions at the end look a name up in
 * the table, put their own fallback in place of an unknown one, and pass the result on to be
 * drawn.
 */
import { classes, type Markup, raw } from './html.ts'

// Outlines on a 24 by 24 grid, as path data. These three write round and square parts.
const circle = (x: number, y: number, r: number) =>
  `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0-${2 * r} 0z`
/**
 * Runs clockwise from the top left: an edge, then a quarter arc, four times. Edges are shortened
 * by both radii, so box(3, 4, 18, 12, 2) starts at 5,4 and goes h14, v8, h-14, v-8. The minus
 * signs are part of the text, so `r` must be neither negative nor more than half of either side: a
 * second minus would make the path invalid.
 */
const box = (x: number, y: number, width: number, height: number, r: number) =>
  `M${x + r} ${y}h${width - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${height - 2 * r}a${r} ${r} 0 0 1-${r} ${r}h-${width - 2 * r}a${r} ${r} 0 0 1-${r}-${r}v-${height - 2 * r}a${r} ${r} 0 0 1 ${r}-${r}z`
/**
 * Nothing is filled, so the line itself has to make the dot: two crossing strokes of 0.8, rounded
 * by their caps. dots([12, 17]) gives M11.6 17h.8M12 16.6v.8.
 */
const dots = (...places: [x: number, y: number][]) =>
  places.map(([x, y]) => `M${x - 0.4} ${y}h.8M${x} ${y - 0.4}v.8`).join('')

/**
 * Closed by its z, so a variant can append a tick, a slash or arrows that begin with their own M.
 */
const CLOUD = 'M7 18.2a4.4 4.4 0 0 1-.6-8.8A6 6 0 0 1 18 10.8a3.75 3.75 0 0 1-.5 7.4z'
const PAGE = 'M6 3.5h8l5 5v12H6zM14 3.5v5h5'
/**
 * Reaches from 3.5 to 20.5 both ways, which keeps the whole line width inside the grid. It takes
 * two half arcs, because SVG draws nothing for an arc that ends where it starts.
 */
const RING = circle(12, 12, 8.5)
const PERSON = `${circle(12, 8, 3.6)}M5 20c0-3.9 3-6.4 7-6.4s7 2.5 7 6.4`
/**
 * The second tile starts at 13.4 and ends at 20, which leaves a gap of 2.8 and the same margin of
 * 4 on both sides. Plain joining works because each part begins with an absolute M.
 */
const GRID =
  box(4, 4, 6.6, 6.6, 1.6) + box(13.4, 4, 6.6, 6.6, 1.6) + box(4, 13.4, 6.6, 6.6, 1.6) + box(13.4, 13.4, 6.6, 6.6, 1.6)
const LAYERS = 'M12 3.5l9 4.5-9 4.5L3 8zM3 12l9 4.5 9-4.5M3 16l9 4.5 9-4.5'
const PARCEL = 'M4 7.8l8-4.1 8 4.1v8.4l-8 4.1-8-4.1zM4 7.8l8 4.1 8-4.1M12 11.9v8.4'
const CLOCK = `${RING}M12 7v5l3.2 2`
/**
 * The torn edge takes four steps of 3 to the left, which add up to the width of 12, so that z
 * closes with a straight side.
 */
const RECEIPT = 'M6 3.5h12v17l-3-2-3 2-3-2-3 2zM9.5 8.5h5M9.5 12.5h5'
const PRINTER = 'M7 9V4h10v5M7 17H4v-7.5h16V17h-3M7 14h10v6H7z'
const CARD = `${box(3, 5.5, 18, 13, 2)}M3 10h18M6.5 14.8h3`
const TICKED = `${RING}M8.4 12.3l2.5 2.5 4.7-5`
const CHECKLIST = 'M4 6l1.5 1.5L8 5M4 12l1.5 1.5L8 11M4 18l1.5 1.5L8 17M12 6h8M12 12h8M12 18h8'
const SWAP = 'M4 8.5h15M15.5 5L19 8.5 15.5 12M20 15.5H5M8.5 12L5 15.5 8.5 19'
const INTO_LINE = 'M12 4v11M7.5 10.5L12 15l4.5-4.5M5 20h14'
/**
 * The board is left open at the top from 8.5 to 15.5, exactly where the clip of width 7 sits. Move
 * or widen both together, or a line will cross the clip.
 */
const CLIPBOARD = `M8.5 5H5.8v15.5h12.4V5h-2.7${box(8.5, 3, 7, 4, 1.2)}M9 13.6l2.2 2.2 4-4.4`
/**
 * The body stops at the wheels instead of running through them. The rear wheel spans 4.8 to 9.2,
 * and the outline begins at 4.8 and ends at 9.3. Moving a wheel means moving these ends too.
 */
const LORRY = `M4.8 16.8H2.5V6H14v10.8H9.3M14 9.5h4.2l3.3 3.8v3.5h-1.7${circle(7, 17, 2.2)}${circle(17.5, 17, 2.2)}`
const STOPWATCH = `${circle(12, 13.5, 7.3)}M12 9.8v3.7l2.5 1.6M9.8 2.8h4.4M12 2.8v3.4M18.4 6.4l1.1 1.1`
/**
 * Only the toothed rim. The names that use it add the hub as a circle around 12,12.
 */
const GEAR =
  'M10.5 5.6L10.8 3.2L13.2 3.2L13.5 5.6L15.4 6.4L17.4 4.9L19.1 6.6L17.6 8.6L18.4 10.5L20.8 10.8L20.8 13.2L18.4 13.5L17.6 15.4L19.1 17.4L17.4 19.1L15.4 17.6L13.5 18.4L13.2 20.8L10.8 20.8L10.5 18.4L8.6 17.6L6.6 19.1L4.9 17.4L6.4 15.4L5.6 13.5L3.2 13.2L3.2 10.8L5.6 10.5L6.4 8.6L4.9 6.6L6.6 4.9L8.6 6.4z'
const STAR = 'M12.0 3.8L14.3 9.4L20.4 9.9L15.7 13.8L17.2 19.7L12.0 16.5L6.8 19.7L8.3 13.8L3.6 9.9L9.7 9.4z'
const WARNING = `M12 4l9 16H3zM12 10v4.2${dots([12, 17])}`
const CHAIN =
  'M9.8 14.2l4.4-4.4M8.6 10.8L6 13.4a3.25 3.25 0 0 0 4.6 4.6l2.6-2.6M15.4 13.2l2.6-2.6A3.25 3.25 0 0 0 13.4 6l-2.6 2.6'
const SCREEN = `${box(3, 4, 18, 12, 2)}M9 20h6M12 16v4`
const ORDER_TYPES = 'M4 6h16M4 12h7M4 18h7M14 15h6M17.5 12.5L20 15l-2.5 2.5'
/**
 * The dots lie 5.6 to either side of the middle, inside the edges at 3 and 21.
 */
const BANKNOTE = box(3, 6, 18, 12, 2) + circle(12, 12, 2.7) + dots([6.4, 12], [17.6, 12])
const SHIELD = 'M12 3.5l7.5 2.8v5.2c0 4.4-3 7.5-7.5 9-4.5-1.5-7.5-4.6-7.5-9V6.3zM8.8 11.9l2.3 2.3 4.2-4.4'
const BUBBLE = 'M6 4.5h12a2 2 0 0 1 2 2V14a2 2 0 0 1-2 2h-7.5L6.5 20v-4H6a2 2 0 0 1-2-2V6.5a2 2 0 0 1 2-2z'
const ENVELOPE = `${box(3, 5, 18, 14, 2)}M3.5 7.5l8.5 6 8.5-6`
/**
 * The last stroke is only 0.1 long: its round caps make it a single dot.
 */
const QR = `${box(4, 4, 6, 6, 1)}${box(14, 4, 6, 6, 1)}${box(4, 14, 6, 6, 1)}M14 14h2.6v2.6M20 14v2.5M14 20h2.5M20 19.9v.1`
const BIN = 'M4 7h16M9 7V4h6v3M6 7l1 13h10l1-13M10.2 11v5M13.8 11v5'
const PERCENT = `M19 5L5 19${circle(7, 7, 2.3)}${circle(17, 17, 2.3)}`
const SHOP = 'M4 10.5V20h16v-9.5M3 10l2-6h14l2 6a3 3 0 0 1-6 0 3 3 0 0 1-6 0 3 3 0 0 1-6 0z'
const GLOBE = `${RING}M3.5 12h17M12 3.5c2.5 2.4 3.6 5.2 3.6 8.5s-1.1 6.1-3.6 8.5c-2.5-2.4-3.6-5.2-3.6-8.5s1.1-6.1 3.6-8.5z`
const DOOR_OUT = 'M10 4H5v16h5M10 12h10M16 8l4 4-4 4'
const DRAWER = `${box(3, 12, 18, 8, 2)}M6 12V5h12v7M10 16h4`
/**
 * Two curves that meet in points at 2.5 and 21.5, with the pupil on the centre of the grid. The
 * crossed-out variant adds its slash on top.
 */
const EYE = `M2.5 12S6 5.5 12 5.5 21.5 12 21.5 12 18 18.5 12 18.5 2.5 12 2.5 12z${circle(12, 12, 2.8)}`

/** Named as screens, pages and stored kinds refer to them. */
export const ICON_PATHS = {
  // The kit's own
  back: 'M20 12H4M10 6l-6 6 6 6',
  close: 'M6 6l12 12M18 6L6 18',
  menu: 'M4 7h16M4 12h16M4 17h16',
  chevron: 'M9 6l6 6-6 6',
  'chevron-back': 'M15 6l-6 6 6 6',
  expand: 'M6 9l6 6 6-6',
  plus: 'M12 5v14M5 12h14',
  minus: 'M5 12h14',
  cloud: CLOUD,
  'cloud-done': `${CLOUD}M9.3 13.6l2.1 2.1 3.6-3.8`,
  'cloud-off': `${CLOUD}M4 4l16 16`,
  'cloud-sync': `${CLOUD}M9.7 13.3a2.5 2.5 0 0 1 4.3-1M14.3 10.7v1.8h-1.8M14.4 14.4a2.5 2.5 0 0 1-4.3 1M9.8 17v-1.8h1.8`,
  'cloud-alert': `${CLOUD}M12 10.8v2.7${dots([12, 15.8])}`,
  sync: 'M4.3 10A8 8 0 0 1 18 6.5l2 2M20 4v4.5h-4.5M19.7 14A8 8 0 0 1 6 17.5l-2-2M4 20v-4.5h4.5',
  edit: 'M4 20l1-4.5L16.5 4 20 7.5 8.5 19zM14 6.5l3.5 3.5',
  lock: `${box(5, 11, 14, 9.5, 2)}M8 11V8a4 4 0 0 1 8 0v3`,
  'switch-user': `${circle(9.5, 8, 3.5)}M3 20c0-3.7 2.7-6.2 6.5-6.2 1.4 0 2.6.3 3.6.9M14.5 18H21M18.5 15.5L21 18l-2.5 2.5`,
  person: PERSON,
  'person-add': `${circle(9.5, 8, 3.5)}M3 20c0-3.7 2.7-6.2 6.5-6.2 1.4 0 2.6.3 3.6.9M18 14.5v6M15 17.5h6`,
  store: SHOP,
  'more-vert': dots([12, 5.5], [12, 12], [12, 18.5]),
  more: dots([5.5, 12], [12, 12], [18.5, 12]),
  search: `${circle(11, 11, 6.5)}M16 16l4.5 4.5`,
  backspace: 'M9 5.5h10a1.5 1.5 0 0 1 1.5 1.5v10a1.5 1.5 0 0 1-1.5 1.5H9L3 12zM12 9.5l5 5M17 9.5l-5 5',
  check: 'M5 12.5l4.5 4.5L19 7.5',
  globe: GLOBE,
  inbox: 'M4 13.5l3-8h10l3 8V19H4zM4 13.5h4.8l1.4 2.5h3.6l1.4-2.5H20',
  alert: WARNING,
  info: `${RING}M12 11.3v5${dots([12, 7.9])}`,
  barcode: 'M4 6v12M7.2 6v12M10.4 6v12M13.6 6v12M16.8 6v12M20 6v12',
  scan: 'M4 8V5h3M17 5h3v3M20 16v3h-3M7 19H4v-3M8 8.5v7M12 8.5v7M16 8.5v7',
  cart: `M3 4h2.5l2.2 11h10l2-8H6.3${circle(9, 19.2, 1.3)}${circle(16.8, 19.2, 1.3)}`,
  trash: BIN,
  percent: PERCENT,
  list: `M9 6h11M9 12h11M9 18h11${dots([4.7, 6], [4.7, 12], [4.7, 18])}`,
  grid: GRID,
  print: PRINTER,
  share: `${circle(6, 12, 2.6)}${circle(17, 5.8, 2.6)}${circle(17, 18.2, 2.6)}M8.3 10.7l6.4-3.6M8.3 13.3l6.4 3.6`,
  mail: ENVELOPE,
  chat: `${BUBBLE}M8 8.7h8M8 12h5`,
  clock: CLOCK,
  qr: QR,
  settings: `${GEAR}${circle(12, 12, 2.8)}`,
  eye: EYE,
  'eye-off': `${EYE}M4.5 4.5l15 15`,

  // The till's tools
  tiles: `${box(4, 4, 6.6, 16, 1.6)}${box(13.4, 4, 6.6, 16, 1.6)}M4 13h6.6M13.4 13H20`,
  star: STAR,
  focus: 'M9 4H4v5M15 4h5v5M9 20H4v-5M15 20h5v-5',
  'focus-exit': 'M4 9h5V4M20 9h-5V4M4 15h5v5M20 15h-5v5',

  // Pages
  pos: SCREEN,
  kitchen: 'M6 3v6.5a3 3 0 0 0 6 0V3M9 3v18M17.5 3c-2 1.5-2.8 4-2.8 7.5h2.8zM17.5 10.5V21',
  tickets: 'M4 6.5h16v3.1a2.45 2.45 0 0 0 0 4.8v3.1H4v-3.1a2.45 2.45 0 0 0 0-4.8zM14 6.5v1.7M14 11.2v1.7M14 15.8v1.7',
  floor: 'M3 9h18M5 9l-1 10M19 9l1 10M12 9v10',
  sales: RECEIPT,
  printjobs: PRINTER,
  shifts: DRAWER,
  timeclock: STOPWATCH,
  dashboard: GRID,
  reports: 'M3.5 20.5h17M6.5 17v-5M12 17V4.5M17.5 17V8.5',
  catalog: PARCEL,
  replenish: PARCEL,
  availability: TICKED,
  customers: `${circle(9, 8, 3.3)}M3 20c0-3.6 2.6-6 6-6s6 2.4 6 6M16 5.1a3.2 3.2 0 0 1 0 5.8M21 20c0-2.8-1.4-4.8-3.6-5.6`,
  accounts: `${box(3.5, 8, 17, 11.5, 2)}M9 8V5h6v3M3.5 13h17`,
  receivables: `${circle(12, 10.3, 7)}M12 6.5v3.8l2.4 1.6M5 21h14`,
  'payment-review': CARD,
  folios: `${PAGE}M9.5 12h6M9.5 16h3`,
  documents: `${PAGE}M9.5 12.5h6M9.5 16.2h6`,
  fiscal: `${PAGE}M9.5 11h6M9.5 14h6M9.5 17h6`,
  'service-pool': 'M5.5 8.5h13l1 12h-15zM9 8.5V7a3 3 0 0 1 6 0v1.5M12 12v5M9.5 14.5h5',
  review: `${box(4, 4, 16, 16, 3)}M8.4 12.3l2.5 2.5 4.7-5`,
  device: `${box(6.5, 3, 11, 18, 2)}M11 17.8h2`,
  integrations: CHAIN,
  inventory: LAYERS,
  stock: LAYERS,
  team: CHECKLIST,
  tasks: CHECKLIST,
  staff: PERSON,
  'staff-stockops': INTO_LINE,
  'staff-counts': CLIPBOARD,
  'staff-deliveries': LORRY,
  'staff-transfers': SWAP,
  'staff-activity': CLOCK,

  // Ways to pay and to hand over a receipt
  cash: BANKNOTE,
  qris: QR,
  card: CARD,
  transfer: SWAP,
  ewallet: `M18.5 8.5V5H6a1.9 1.9 0 0 0 0 3.8h14V19.5H6a2 2 0 0 1-2-2V7${dots([16, 14.2])}`,
  account: `${box(5, 3.5, 14, 17, 2)}M9 3.5v17M12.5 8.5H16M12.5 12H16`,
  other: RING + dots([8.2, 12], [12, 12], [15.8, 12]),
  keypad: dots([6, 5], [12, 5], [18, 5], [6, 11], [12, 11], [18, 11], [6, 17], [12, 17], [18, 17]),
  whatsapp:
    'M3.8 20.2l1.3-4.3a8.3 8.3 0 1 1 3.1 3zM8.7 8.3c0 3.8 3.2 7 7 7l1-1.9-2.3-1.2-1.1.9c-1-.5-1.9-1.4-2.4-2.4l.9-1.1-1.2-2.3z',
  camera: `M4 8h3.6L9.2 5.5h5.6L16.4 8H20v11.5H4z${circle(12, 13.5, 3.3)}`,

  // Work of the team
  count: CLIPBOARD,
  delivery: LORRY,
  stockop: INTO_LINE,
  task: TICKED,
  warning: WARNING,
  'clock-in': 'M14 4h5v16h-5M4 12h10.5M10.5 8l4 4-4 4',
  'clock-out': DOOR_OUT,
  pause: `${RING}M10 9v6M14 9v6`,
  resume: `${RING}M10.3 8.7l5 3.3-5 3.3z`,

  // Rows of the settings
  general: `${GEAR}${circle(12, 12, 2.8)}`,
  customization: `M4 7h8.5M16.5 7H20M4 17h3.5M11.5 17H20${circle(14.5, 7, 2)}${circle(9.5, 17, 2)}`,
  prepaid: `${box(3, 7, 18, 12.5, 2)}M3 12h18M12 7v12.5M12 7C9.5 7 7.5 6 7.8 4.5 8.3 2.5 11 3.3 12 7zM12 7c2.5 0 4.5-1 4.2-2.5C15.7 2.5 13 3.3 12 7z`,
  orderTypes: ORDER_TYPES,
  orders: `${box(4, 5.5, 16, 15, 2)}M4 10.3h16M8.5 3.5v4M15.5 3.5v4M8 14.5h4`,
  receipt: RECEIPT,
  loyalty: STAR,
  paymentMethods: CARD,
  reasons: `${BUBBLE}M8 8.7h8M8 12h5`,
  printers: PRINTER,
  stores: SHOP,
  display: `${SCREEN}M7.5 8.5h9`,
  audit: SHIELD,
  language: GLOBE,
  logout: DOOR_OUT,
  drawer: DRAWER,
  upload: 'M12 16V5M7.5 9.5L12 5l4.5 4.5M5 20h14',
  download: INTO_LINE,
  link: CHAIN,
  plugins: `${box(4, 4, 6.6, 6.6, 1.6)}${box(4, 13.4, 6.6, 6.6, 1.6)}${box(13.4, 4, 6.6, 6.6, 1.6)}M16.7 13.5v6.5M13.4 16.7H20`,

  // Kinds of report
  employees: PERSON,
  hours: CLOCK,
  categories: GRID,
  refunds: 'M9 5L4.5 9.5 9 14M4.5 9.5H14a5 5 0 0 1 0 10h-4',
  discounts: PERCENT,
  voids: `${RING}M9 9l6 6M15 9l-6 6`,
  losses: BIN,
  options: 'M4 6h16M4 12h8M4 18h6M17.5 13v7M14 16.5h7',
  cashOut: BANKNOTE,
  approvals: SHIELD,
  digest: ENVELOPE,
} as const

/**
 * Follows the table, so a new entry is a valid name at once, and removing one makes typed uses of
 * it fail to compile.
 */
export type IconName = keyof typeof ICON_PATHS

/**
 * Looks at own keys only. With `in`, a stored name such as 'constructor' would count as an icon,
 * and a function would end up in the path instead of the fallback.
 */
const isIcon = (name: string): name is IconName => Object.hasOwn(ICON_PATHS, name)

/**
 * The line takes the text colour around it through `currentColor`. The drawing is hidden from
 * screen readers, so a control that shows nothing else needs its own label. `className` is written
 * as it is, without escaping, so pass plain class names only.
 */
function draw(name: IconName, className: string, width: number): Markup {
  // Has to be `Markup`: a template would escape a plain string and show the tags as text.
  return raw(
    `<svg class="${classes('ui-icon', className)}" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><path d="${ICON_PATHS[name]}"/></svg>`,
  )
}

/** Stored data may name an unknown icon: then the fallback is drawn. */
const iconWithFallback =
  (fallback: IconName, width = 1.8) =>
  (name: string, className = '') =>
    draw(isIcon(name) ? name : fallback, className, width)

/**
 * The declared type is narrower than what the factory returns, so a misspelt name fails to compile
 * here, while the other functions take any string.
 */
export const uiIcon: (name: IconName, className?: string) => Markup = iconWithFallback('chevron')
/**
 * Drawn with a thinner line, 1.6 instead of 1.8.
 */
export const icon = iconWithFallback('catalog', 1.6)
/** @public */
export const tillIcon = iconWithFallback('plus')
/**
 * An unknown way to pay gets the ring with three dots.
 */
export const payIcon = iconWithFallback('other')
/**
 * An unknown name gets the ticked ring.
 */
export const glyph = iconWithFallback('task')
/** @public */
export const officeIcon = iconWithFallback('general')
