/*
 * Draws a single page that sets the interface pieces side by side in their different conditions:
 * plain, busy, disabled, dangerous, filled and empty. The samples are module constants, so they
 * are built once when the module loads, and `drawKit` places them in titled panels when it is
 * called. Fixed texts and amounts feed the pieces, and no client or stored state is read. Many
 * buttons share the placeholder action `a`, so what the page shows is their look and not a working
 * flow.
 */
import { field, fieldGroup, switchRow } from '../web/ui/fields.ts'
import { type Content, html, type Markup } from '../web/ui/html.ts'
import { ICON_PATHS, type IconName, uiIcon } from '../web/ui/icons.ts'
import {
  appBar,
  chips,
  ghost,
  iconButton,
  listGroup,
  listRow,
  primary,
  segmented,
  statusLine,
  stepper,
  summaryRow,
  tabs,
  textButton,
} from '../web/ui/kit.ts'
import { empty, notice, searchBox, showMore, skeleton, tag } from '../web/ui/states.ts'
import { type ListColumn, pageHeading, rowButton, table } from '../web/ui/tables.ts'

/**
 * Headings inside a panel are h2, under the single h1 that `drawKit` writes itself. `content` may
 * be one piece of markup or an array of them, as with `buttons` and `states`.
 */
const section = (title: string, content: Content): Markup =>
  html`<section class="panel"><h2>${title}</h2>${content}</section>`
/**
 * The rest parameter gathers the pieces into an array, which goes into the paragraph as one value.
 * The row wraps, so a long set of buttons breaks onto a new line on a narrow screen.
 */
const line = (...content: Content[]): Markup =>
  html`<p style="display:flex;flex-wrap:wrap;align-items:center;gap:.75rem;margin:.75rem 0">${content}</p>`
/**
 * Spreading `false` adds nothing, so the `count` key exists on the entry at index 1 alone: `This
 * week` carries 12, while the other two have no such key at all, which differs from a count of 0.
 */
const options = ['Today', 'This week', 'This month'].map((id, index) => ({
  id,
  label: id,
  ...(index === 1 && { count: 12 }),
}))
/**
 * One object feeds `segmented`, `chips` and `tabs`, so the three can be compared on the same data.
 * `value` has to equal an option's `id`, here `Today`, for a choice to be marked as current.
 */
const choice = { label: 'Period', action: 'period', value: 'Today', options }
/**
 * Shared by the primary and the ghost button. Busy is expressed through the `aria-busy` attribute,
 * separately from the `disabled` option, which has its own samples.
 */
const busy = { attrs: { 'aria-busy': 'true' } }

/**
 * `primary` takes one more argument before its options than `ghost` and `textButton` do, hence the
 * empty string in the third place. Leaving it out would put the options object where a string
 * belongs.
 */
const buttons = [
  line(
    primary('Charge', 'a'),
    primary('Saving', 'a', '', busy),
    primary('Disabled', 'a', '', { disabled: true }),
    primary('Delete', 'a', '', { danger: true }),
  ),
  line(
    ghost('Print', 'a', { icon: 'print' }),
    ghost('Busy', 'a', busy),
    ghost('Disabled', 'a', { disabled: true }),
    ghost('Remove', 'a', { danger: true }),
    ghost('Small', 'a', { small: true }),
  ),
  line(
    textButton('Edit', 'a'),
    textButton('Delete', 'a', { danger: true }),
    iconButton('list', 'List', 'a', { pressed: true }),
    iconButton('grid', 'Tiles', 'a', { pressed: false }),
    iconButton('trash', 'Delete', 'a', { disabled: true }),
  ),
  line(
    stepper({ value: 2, id: 1, less: { action: 'a', label: 'Less' }, more: { action: 'a', label: 'More' } }),
    segmented(choice),
  ),
  line(chips(choice)),
  tabs(choice),
]

/**
 * The same tones are shown at two sizes, as short status lines and as full notices. Only the
 * printer notice passes options, so it is the sample for a title together with an action button.
 */
const states = [
  line(
    statusLine('Everything saved'),
    statusLine('3 pending', 'warn'),
    statusLine('Not sent', 'error'),
    statusLine('Offline', 'off'),
  ),
  line(tag('Closed'), tag('Paid', 'green'), tag('Waiting for sync', 'orange'), tag('Failed', 'red')),
  html`<div style="display:grid;gap:.5rem">${notice('Sales go on without a connection.', 'off')}${notice('Count the drawer before closing.', 'info')}${notice('The printer ran out of paper.', 'warn', { title: 'Print to check', actions: ghost('Retry', 'a', { small: true }) })}${notice('The card was refused.', 'error')}${notice('Shift closed.', 'ok')}</div>`,
]

/**
 * The fourth argument picks the kind of control, and the value's type follows it: a number for
 * `Price`, a boolean for the checkbox, an ISO day for the date. The error look of `Amount` comes
 * purely from `className` and its help text; nothing is validated here.
 */
const fields = html`<div class="form-grid">${field('name', 'Name', 'Kopi susu')}${field('price', 'Price', 28000, 'number')}${field('unit', 'Unit', 'cup', 'select', { options: ['cup', 'bottle'] })}${field('from', 'From', '2026-12-22', 'date')}
  ${field('email', 'E-mail', '', 'email', { placeholder: 'name@shop.id', help: 'For the receipts.' })}${field('off', 'Not now', 'Locked', 'text', { attrs: { disabled: true } })}
  ${field('amount', 'Amount', '', 'number', { className: 'has-error', help: 'Amount: required.', placeholder: '0' })}${field('active', 'On sale', true, 'checkbox', { help: 'Shown on the till.' })}${field('note', 'Note', '', 'textarea', { full: true })}</div>`

/**
 * The index is kept as `at` so that the columns below can derive different figures for each row
 * without a longer list of samples.
 */
const people = ['Ayu Lestari', 'I Made Wirawan', 'Putu'].map((name, index) => ({ name, at: index }))
/**
 * Cells are computed from `name` and `at`. For the second person `at` is 1, which gives a phone
 * number ending in 7891, 12 points and `Rp 250.000`. The amount is joined as text, with `at + 1`
 * placed before `50.000`, so a tenth row would read `Rp 1050.000`.
 */
const columns: readonly ListColumn<(typeof people)[number]>[] = [
  { label: 'Customer', card: 'title', cell: ({ name }) => name, initials: ({ name }) => name },
  { label: 'Phone', cell: ({ at }) => `0812 3456 789${at}` },
  { label: 'Category', optional: true, cell: () => 'Regular' },
  { label: 'Points', named: true, cell: ({ at }) => at * 12 },
  { label: 'Amount', card: 'amount', cell: ({ at }) => `Rp ${at + 1}50.000` },
  { label: '', card: 'action', cell: () => rowButton('Open', 'customer-detail') },
]

/**
 * The rows differ on purpose in what they leave out: the first has an avatar and an id, the second
 * has no action, and the third has neither a subtitle nor a trailing part.
 */
const lists = listGroup([
  listRow({
    title: 'Ayu Lestari',
    subtitle: '12 visits · since May',
    avatar: 'Ayu Lestari',
    trailing: 'Rp 480.000',
    action: 'open',
    id: 1,
  }),
  listRow({
    title: 'Cash drawer',
    subtitle: 'Counted 2 hours ago',
    leading: uiIcon('drawer'),
    trailing: tag('Waiting for sync', 'orange'),
  }),
  listRow({ title: 'Printers', leading: uiIcon('print'), action: 'open' }),
])

/**
 * `Object.keys` is typed as plain strings, so the cast restores the icon names for `uiIcon`.
 * Because the grid is read from `ICON_PATHS`, an icon added there appears here without an edit.
 */
const icons = html`<div style="display:grid;grid-template-columns:repeat(auto-fill,minmax(5.5rem,1fr));gap:1rem .5rem;text-align:center">${(
  Object.keys(ICON_PATHS) as IconName[]
).map((name) => html`<span class="muted">${uiIcon(name)}<br><small>${name}</small></span>`)}</div>`

/**
 * The table is drawn twice with the same columns, first with the sample people and then with an
 * empty list, which shows what it does without rows. The shared constants are reused on each call,
 * while the pieces written inline are made anew.
 */
export const drawKit = (): Markup =>
  html`<main class="main" style="max-width:70rem;margin:0 auto">
    <h1>Pieces</h1>
    ${pageHeading('', '', [ghost('Export', 'a', { icon: 'download' }), ghost('Import', 'a', { icon: 'upload' }), primary('New item', 'new')])}
    ${section('Buttons and choices', buttons)}
    ${section('Fields', fields)}
    ${fieldGroup('A group', html`${switchRow({ label: 'Print after the sale', checked: true })}${switchRow({ label: 'Sound', help: 'At every scan.', disabled: true })}`, { help: 'On its own card.' })}
    ${lists}
    ${table(columns, people)}
    ${table(columns, [])}
    ${section('States', states)}
    <div class="columns even">${section('Sums', html`${summaryRow('Subtotal', 'Rp 142.000')}${summaryRow('Total', 'Rp 164.010', 'total')}`)}${section('Loading', html`${skeleton('text', 3)}<br>${skeleton('rows', 2)}`)}</div>
    ${section('Empty', empty('No shift yet', 'Open the till to start selling.', { icon: 'shifts', action: primary('Open the till', 'open-shift') }))}
    <div class="panel">${appBar({ title: 'Payment', subtitle: 'Table 7', leading: { action: 'close-modal', label: 'Close' }, actions: textButton('Split', 'a') })}${searchBox('')}${showMore(300, 120)}</div>
    ${section('Icons', icons)}</main>`
