/*
 * Draws still samples of the till, its basket and the sheets that open over it, from fixed data
 * and the interface's own markup helpers. The exported functions only return markup, so they can
 * be called in any order. Tiles and basket lines share one item list: the till draws the whole
 * list, while the basket picks from it by position. Amounts are written by hand and never
 * calculated. One sale of Rp 164.010 runs through basket, payment and receipt, so a changed price
 * has to be carried through all three.
 */
import { field, fieldGroup, switchRow } from '../web/ui/fields.ts'
import { type Content, html, type Markup } from '../web/ui/html.ts'
import { type IconName, payIcon, uiIcon } from '../web/ui/icons.ts'
import {
  chips,
  ghost,
  iconButton,
  initialsOf,
  primary,
  segmented,
  statusLine,
  stepper,
  summaryRow,
  textButton,
} from '../web/ui/kit.ts'
import { empty, notice, searchBox, tag } from '../web/ui/states.ts'
import { shell } from './gallery.shell.ts'

interface Item {
  name: string
  /**
   * Holds its thousands dots already but no "Rp", which the tile puts in front.
   */
  price: string
  hue: number
  emoji?: string
  /**
   * Left out for an item that is not in the basket. The same number feeds the badge on the tile
   * and, for the items that LINES points at, the quantity and the stepper.
   */
  count?: number
  /**
   * Drawn like a note, but with the extra class "low".
   */
  low?: string
  note?: string
  /**
   * The text is what the ribbon says, and having any text at all also gives the tile its
   * "sold-out" class.
   */
  paused?: string
}

/**
 * The order matters, because LINES points at positions 0, 3 and 8. Those three carry the counts 2,
 * 1 and 1, which make the "4 items" in the basket's head. An item inserted before them shifts the
 * basket onto other goods.
 */
const ITEMS: readonly Item[] = [
  { name: 'Kopi susu', price: '28.000', hue: 28, emoji: '☕️', count: 2 },
  { name: 'Es kopi gula aren', price: '32.000', hue: 28, emoji: '🧊', low: '12 portions left' },
  { name: 'Matcha latte', price: '38.000', hue: 110, emoji: '🍵' },
  { name: 'Nasi goreng kampung', price: '45.000', hue: 32, count: 1 },
  { name: 'Mie goreng', price: '42.000', hue: 32 },
  { name: 'Jus alpukat', price: '30.000', hue: 110, emoji: '🥑' },
  { name: 'Sate ayam (10)', price: '55.000', hue: 8, low: '4 in stock' },
  { name: 'Gado-gado', price: '38.000', hue: 110 },
  { name: 'Kelapa muda', price: '25.000', hue: 110, emoji: '🥥', count: 1 },
  { name: 'Pisang goreng', price: '24.000', hue: 45, paused: 'Out · 17:00' },
  { name: 'Klepon cake', price: '34.000', hue: 265, emoji: '🍰' },
  { name: 'Es teh manis', price: '12.000', hue: 28, emoji: '🥤' },
  { name: 'Bebek tutu', price: '95.000', hue: 8 },
  { name: 'Ayam betutu', price: '78.000', hue: 8 },
  { name: 'Nasi putih', price: '10.000', hue: 170, emoji: '🍚' },
  { name: 'Soto ayam', price: '40.000', hue: 45, emoji: '🥣' },
  { name: 'Kopi Bali bubuk 200 g', price: '65.000', hue: 20, note: '18 in stock' },
  { name: 'Tote bag', price: '120.000', hue: 212, note: '7 in stock' },
]

/**
 * Gives a pale background and a dark ink of the same hue as custom properties, so one number
 * colours both a tile and its basket line. Hue 28 gives hsl(28 52% 86%) under hsl(28 62% 18%).
 */
const colours = (hue: number) => `--tile:hsl(${hue} 52% 86%);--tile-ink:hsl(${hue} 62% 18%)`
const face = (item: Item): Content => item.emoji ?? html`<span class="item-initials">${initialsOf(item.name)}</span>`

function tile(item: Item): Markup {
  // This is a plain template string, which would print a missing value as the word "undefined",
  // hence the ternaries with an empty string.
  const names = `item-card${item.count ? ' in-cart' : ''}${item.paused ? ' sold-out' : ''}`
  // Here the parts that may be missing are joined with &&, which counts on html printing nothing
  // for undefined. An item with neither ribbon, badge nor note is left with its picture, name and
  // price.
  return html`<button type="button" class="${names}" style="${colours(item.hue)}" data-action="add-item">
    <span class="item-picture">${face(item)}</span>${item.paused && html`<span class="ribbon">${item.paused}</span>`}
    ${item.count && html`<span class="item-count">${item.count}</span>`}
    <span class="item-text"><span class="item-name">${item.name}</span><span class="item-price amount">Rp ${item.price}</span>${
      item.low && html`<span class="item-note low">${item.low}</span>`
    }${item.note && html`<span class="item-note">${item.note}</span>`}</span></button>`
}

/**
 * The totals include what was added to the item: 28.000 plus 8.000 for oat milk is 36.000, times 2
 * is 72.000. The last line is 25.000 less 20%, so 20.000. Together they make the subtotal of
 * 142.000.
 */
const LINES = [
  { at: 0, total: '72.000', detail: 'Less sugar · Oat milk +8.000 · 2 × 36.000' },
  { at: 3, total: '50.000', detail: 'Extra spicy · Fried egg' },
  { at: 8, total: '20.000', promotion: 'Happy hour −20%' },
]

/**
 * Passed straight to map, so the second argument is the position in the basket. The third line has
 * row 2 although its item is at 8.
 */
const basketLine = ({ at, total, detail, promotion }: (typeof LINES)[number], row: number): Markup => {
  // The cast tells the compiler that the position exists. A position past the end of ITEMS would
  // fail on the next line, where the hue is read.
  const item = ITEMS[at] as Item
  // The line marked as touched is chosen by its position in ITEMS, not by its row, so it moves
  // along if the basket is reordered.
  return html`<li class="basket-line${at === 3 && ' touched'}" data-line="${row}" style="${colours(item.hue)}">
    <button type="button" class="line-picture" aria-label="Edit">${face(item)}</button>
    <button type="button" class="line-content">${item.name}<span class="line-quantity"> × ${item.count ?? 1}</span></button>
    <span class="line-total amount">Rp ${total}</span>
    <span class="line-detail">${detail}${promotion && tag(promotion, 'orange')}</span>
    ${stepper({ value: item.count ?? 1, id: row, less: { action: 'decrease', label: 'Decrease' }, more: { action: 'increase', label: 'Increase' } })}</li>`
}

/**
 * The tax is taken after the service charge: 5% of 142.000 is 7.100, and 10% of 149.100 is 14.910.
 * The sum of the three is 164.010.
 */
const totals = html`${summaryRow('Subtotal', 'Rp 142.000')}${summaryRow('Service charge 5%', 'Rp 7.100')}${summaryRow('PB1 10%', 'Rp 14.910')}`
const totalRow = html`<div class="summary-row total"><span>Total<button type="button" class="summary-toggle">Details ▾</button></span><span class="amount">Rp 164.010</span></div>`

/**
 * Both options spell out undefined so that till can hand on its own optional values as they are,
 * also where exactOptionalPropertyTypes is on.
 */
function basket({ expanded, isEmpty }: { expanded?: boolean | undefined; isEmpty?: boolean | undefined }): Markup {
  // The empty state replaces the whole list, so the counts in ITEMS play no part in an empty
  // basket.
  const lines = isEmpty
    ? empty('Ready for your next sale', 'Tap an item to start.', { icon: 'cart' })
    : html`<ul class="basket-lines">${LINES.map(basketLine)}</ul>`
  // An empty basket keeps its layout: the clear, save and charge buttons are disabled instead of
  // removed, the badge and the subtotals go, and the total becomes Rp 0.
  return html`<section class="basket${expanded && ' expanded'}${isEmpty && ' is-empty'}" aria-label="Current ticket">
    <div class="basket-head">${iconButton('back', 'Close', 'collapse-basket', { className: 'basket-back' })}
      <div class="basket-title"><h2>${isEmpty ? 'New sale' : 'Table 7'}</h2><small>${isEmpty ? '0 items' : '2 covers · 4 items'}</small></div>
      ${iconButton('percent', 'Discount', 'ticket-discount')}${iconButton('trash', 'Clear ticket', 'clear-basket', { disabled: isEmpty })}${iconButton('more-vert', 'Ticket options', 'basket-options')}</div>
    <div class="basket-context"><button type="button" class="context-button set">${uiIcon('kitchen')}Dine in</button><button type="button" class="context-button">${uiIcon('person')}Add a customer</button></div>
    ${lines}
    <div class="basket-summary">${!isEmpty && totals}${isEmpty ? summaryRow('Total', 'Rp 0', 'total') : totalRow}</div>
    <div class="basket-bar">
      <button type="button" class="ghost basket-toggle" aria-label="Basket" data-action="expand-basket">${uiIcon('cart')}${!isEmpty && html`<b class="badge-count">4</b>`}</button>
      ${ghost('Save', 'save-ticket', { disabled: isEmpty })}
      ${primary(html`<span>Charge</span><span class="amount">Rp ${isEmpty ? '0' : '164.010'}</span>`, 'checkout', '', { className: 'charge', disabled: isEmpty })}</div></section>`
}

const CATEGORIES = ['All items', 'Coffee', 'Cold drinks', 'Rice and noodles', 'Grill', 'Desserts', 'Shop']

/**
 * The size sets both the class of the grid and the pressed button, while layout goes to the shell
 * as its state. With no options this is a filled, collapsed basket.
 */
export function till(
  size: 'normal' | 'compact' | 'list',
  { expanded, empty: isEmpty, layout = '' }: { expanded?: boolean; empty?: boolean; layout?: string } = {},
): Markup {
  // Copies the items without their count, so that no tile is marked as in the basket while the
  // basket is empty. ITEMS itself stays as it is for the next call.
  const items = isEmpty ? ITEMS.map(({ count: _, ...item }) => item) : ITEMS
  // The pictures have other names than the sizes, so the small table translates: "normal" presses
  // "tiles", "compact" presses "grid", and "list" is the same in both.
  const sizes = (['grid', 'tiles', 'list'] as const).map((picture) =>
    iconButton(picture, picture, 'tile-size', {
      pressed: picture === { compact: 'grid', normal: 'tiles', list: 'list' }[size],
      className: 'wide-only',
    }),
  )
  // A category's label is also its id, which is why the chosen value is the text "All items".
  // Favourites has an id of its own and stands in front.
  const categories = chips({
    label: 'Categories',
    action: 'category',
    value: 'All items',
    options: [{ id: '__favorites', label: 'Favourites', icon: 'star' }, ...CATEGORIES.map((id) => ({ id, label: id }))],
  })
  return shell(
    'Till',
    html`<main class="main till">
      <section class="catalog-pane">
        <div class="till-head"><div class="till-tools"><span class="till-count">18 items · Warung Senja</span>${searchBox('', 'Search an item or barcode…')}${sizes}${iconButton('focus', 'Full screen', 'till-focus', { className: 'wide-only' })}${ghost('Scan', 'scan', { icon: 'scan' })}</div>
        <div class="category-row">${categories}</div></div>
        <div class="items-grid is-${size}">${items.map(tile)}</div></section>
      ${basket({ expanded, isEmpty })}</main>`,
    { state: layout },
  )
}

// ---------- sheets ----------

interface Sheet {
  kind: 'page' | 'sheet' | 'dialog'
  className?: string
  /**
   * The text of the submit button. Without it the sheet has no footer at all, so danger and foot
   * then have no effect.
   */
  submit?: string
  danger?: boolean
  /**
   * Comes after the title, at the end of the head.
   */
  head?: Content
  /**
   * Comes before the buttons in the footer, not in place of them.
   */
  foot?: Content
}

/**
 * The option foot is renamed to "before" because the local foot is the complete footer, buttons
 * included.
 */
function sheet(
  title: string,
  body: Content,
  { kind, className = '', submit, danger, head, foot: before }: Sheet,
): Markup {
  // Cancel is of type "button", since a button in a form submits it by default. Only the last one
  // submits.
  const foot =
    submit &&
    html`<div class="modal-footer">${before}<button type="button" class="text-button" data-action="close-modal">Cancel</button><button type="submit" class="primary${danger && ' danger'}">${submit}</button></div>`
  // The kind is set on the backdrop and on the dialog, so styles can reach both. The footer lies
  // inside the form, which its submit button depends on, and novalidate keeps the browser's own
  // checks from stopping a submit.
  return html`<div class="modal-backdrop is-${kind}"><section class="modal is-${kind} ${className}" role="dialog" aria-modal="true" aria-label="${title}">
    <div class="sheet-handle" aria-hidden="true"></div>
    <div class="modal-head"><button type="button" class="icon-button" data-action="close-modal" aria-label="Close">${uiIcon('back', 'back-icon')}${uiIcon('close')}</button><h2>${title}</h2>${head}</div>
    <form id="modal-form" novalidate><div class="modal-body"><div id="modal-error" class="modal-error" hidden></div>${body}</div>${foot}</form></section></div>`
}

/**
 * Each entry is an icon, a name and, for some, a short extra such as a surcharge or a balance. The
 * first one is drawn as the chosen method.
 */
const METHODS: readonly [IconName, string, string?][] = [
  ['cash', 'Cash'],
  ['qris', 'QRIS'],
  ['card', 'EDC BCA', '+1,5%'],
  ['transfer', 'Transfer'],
  ['account', 'On account'],
  ['prepaid', 'Deposit', 'Rp 250.000'],
]

/**
 * Cash rounding takes Rp 10 off 164.010, so 164.000 is due and 200.000 received gives 36.000 in
 * change. That change stands in the side column and again in the footer, and both have to agree.
 */
export const checkoutSheet = (): Markup =>
  sheet(
    'Payment',
    html`<div class="pay"><div class="pay-main">
      <div class="pay-headline"><small>Left to pay</small><div class="checkout-total amount">Rp 164.010</div></div>
      <div class="methods">${METHODS.map(([picture, name, extra], at) => html`<button type="button" class="method${at === 0 && ' active'}">${payIcon(picture)}${name}${extra && html`<small>${extra}</small>`}</button>`)}</div>
      ${field('received', 'Received', 200000, 'number')}
      <div class="quick-amounts">${['Exact', '165.000', '170.000', '200.000', 'Other'].map((amount) => html`<button type="button">${amount}</button>`)}</div>
    </div><aside class="pay-side"><div>${summaryRow('Total', 'Rp 164.010')}${summaryRow('Cash rounding', '− Rp 10')}${summaryRow('Received', 'Rp 200.000')}${summaryRow('Change due', 'Rp 36.000', 'total is-ok')}</div>
      ${ghost('Add a tip', 'tip')}${ghost('Split the bill', 'split-open')}</aside></div>`,
    {
      kind: 'page',
      className: 'wide cta',
      submit: 'Complete the sale',
      head: textButton('Split', 'add-payment'),
      foot: html`<div class="due-line"><span>Change due</span><span class="amount">Rp 36.000</span></div>`,
    },
  )

const receiptRows = (rows: readonly (readonly [string, string])[]) =>
  rows.map(([label, amount]) => html`<div class="receipt-row"><span>${label}</span><span>${amount}</span></div>`)

/**
 * The paper keeps the total before rounding, 164.010, while the panel beside it shows the rounded
 * 164.000 that the change is worked out from. With no submit text there is no footer, so the
 * actions are part of the body. Their labels are matched to the icons by position, so both lists
 * must keep the same order.
 */
export const receiptSheet = (): Markup =>
  sheet(
    'Receipt A1-1043',
    html`<div class="receipt-sheet"><article class="receipt receipt-paper">
      <div class="receipt-center"><h2>WARUNG SENJA</h2>Jl. Pantai Sanur 12<br>NPWPD P2.0042</div><hr>
      ${receiptRows([
        ['22 Dec 2026 14:32', 'A1-1043'],
        ['Table 7 · 2 covers', 'Sari'],
      ])}<hr>
      ${receiptRows([
        ['2 × Kopi susu', '72.000'],
        ['1 × Nasi goreng kampung', '50.000'],
        ['1 × Kelapa muda', '20.000'],
      ])}<hr>
      ${receiptRows([
        ['Subtotal', '142.000'],
        ['Service 5%', '7.100'],
        ['PB1 10%', '14.910'],
      ])}
      <div class="receipt-row receipt-total"><span>TOTAL</span><span>164.010</span></div>
      ${receiptRows([
        ['Cash', '200.000'],
        ['Change', '36.000'],
      ])}<hr><div class="receipt-center">Terima kasih, sampai jumpa!</div></article>
    <div class="receipt-actions"><div class="done">${uiIcon('check')}<div>Change due<small>Total Rp 164.000 · Received Rp 200.000</small></div></div><div class="change-due amount">Rp 36.000</div>
      ${primary('New sale', 'new-sale')}
      <div class="action-tiles">${(['print', 'whatsapp', 'share', 'mail'] as const).map((picture, at) => ghost(['Print', 'WhatsApp', 'Share', 'E-mail'][at], picture, { icon: picture }))}</div></div></div>`,
    { kind: 'page', className: 'wide' },
  )

/**
 * The category's value has to be the id of an option, here "rice". Options of a select field carry
 * a name, where chips and segmented take a label.
 */
export const editorSheet = (): Markup =>
  sheet(
    'Edit the item',
    html`${field('name', 'Name', 'Nasi goreng kampung', 'text', { full: true, required: true })}
      ${field('price', 'Price', 45000, 'number')}${field('cost', 'Cost', 18500, 'number')}
      ${field('category', 'Category', 'rice', 'select', {
        options: [
          { id: 'rice', name: 'Rice and noodles' },
          { id: 'grill', name: 'Grill' },
        ],
      })}${field('barcode', 'Barcode', '', 'text', { placeholder: 'Scan or type' })}
      ${field('note', 'Description', '', 'textarea', { full: true, help: 'Shown on the menu and to the customer.' })}
      ${fieldGroup('Stock', html`${switchRow({ label: 'Follow its stock', name: 'track', checked: true })}${field('threshold', 'Alert at', 5, 'number')}${field('unit', 'Unit', 'portion')}`, { help: 'Sales take it off, deliveries add to it.' })}`,
    { kind: 'page', className: 'bar-action', submit: 'Save' },
  )

/**
 * Puts a warning notice and a warning status line in one sheet, so the two styles can be compared
 * side by side.
 */
export const quickSheet = (): Markup =>
  sheet(
    'Kopi susu',
    html`${segmented({ label: 'Size', action: 'size', value: 'regular', options: ['small', 'regular', 'large'].map((id) => ({ id, label: id })) })}
      ${field('note', 'Note for the kitchen', 'Less sugar')}${notice('Oat milk is running low: 3 portions left.', 'warn')}${statusLine('Paid 50.000 · 22.000 left', 'warn')}`,
    { kind: 'sheet', className: 'bar-action', submit: 'Add' },
  )

/**
 * The 3 in the text is fixed and matches the length of LINES.
 */
export const dialog = (): Markup =>
  sheet('Clear the ticket?', html`<p>The 3 lines of the current ticket will be removed.</p>`, {
    kind: 'dialog',
    submit: 'Clear ticket',
    danger: true,
  })

/**
 * Shows one toast of each role: "alert" interrupts a screen reader, "status" waits for its turn.
 */
export const toasts = (): Markup =>
  html`<div class="toast error-toast" role="alert"><span class="toast-text">The printer does not answer. Check its cable.</span></div>
    <div class="toast has-action" role="status"><span class="toast-text">Shift rule saved</span><button type="button" class="toast-action">Undo</button></div>`
