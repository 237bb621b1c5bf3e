/*
 * Draws a sample overview page for a shop: headline figures, a bar chart of seven days, best
 * sellers and the latest receipts. The tables of constants are turned into markup by `bar` and the
 * mappings in `overview`, and the result is handed to `shell`, which puts the frame around it. The
 * numbers are fixed and agree with one another, so changing one may call for changing others.
 */
import { type Content, html, type Markup } from '../web/ui/html.ts'
import { listGroup, listRow, stat } from '../web/ui/kit.ts'
import { table } from '../web/ui/tables.ts'
import { shell } from './gallery.shell.ts'

/**
 * Sales in millions of rupiah, oldest day first. The last entry counts as today: its 6.3 is the
 * `Rp 6.342.500` of the headline, rounded.
 */
const DAYS: readonly [day: string, sales: number][] = [
  ['Wed', 5.2],
  ['Thu', 4.8],
  ['Fri', 7.9],
  ['Sat', 9.6],
  ['Sun', 8.8],
  ['Mon', 4.1],
  ['Tue', 6.3],
]
/**
 * Ordered by amount, highest first, because the rank shown is simply the position plus one.
 */
const BEST: readonly [string, string, string][] = [
  ['Kopi susu', '64 sold', '1.792.000'],
  ['Nasi goreng kampung', '31 sold', '1.395.000'],
  ['Sate ayam', '18 sold', '990.000'],
  ['Kelapa muda', '27 sold', '675.000'],
]
/**
 * The cells of a row follow the order of the table's headings, and rows run from the newest time
 * to the oldest.
 */
const SALES: readonly string[][] = [
  ['#A1-1042', '14:28', 'Table 3 · dine in', 'QRIS', 'Rp 212.000'],
  ['#A1-1041', '14:19', 'Ibu Wayan', 'On account', 'Rp 480.000'],
  ['#B2-0311', '14:02', 'Takeaway', 'Cash', 'Rp 64.000'],
  ['#A1-1040', '13:55', 'Table 7 · dine in', 'EDC BCA', 'Rp 318.500'],
]

/**
 * The divisor 9.6 is the highest value in `DAYS`, so Saturday gets a share of 1 and Tuesday 6.3 /
 * 9.6, about 0.66. A higher figure in `DAYS` needs a new divisor, or its share passes 1. The
 * amount is printed with a decimal comma, 6.3 as `6,3`. `map` supplies `at`, which marks the last
 * bar.
 */
const bar = ([day, sales]: readonly [string, number], at: number): Markup =>
  html`<div class="bar${at === DAYS.length - 1 && ' now'}"><div class="bar-track"><span class="amount">${String(sales).replace('.', ',')}</span><i class="bar-fill" style="--share:${sales / 9.6}"></i></div><span class="bar-label">${day}</span></div>`

/**
 * `current` is compared with the labels by text, so it must also be among them, as `Today` is
 * twice in the call below.
 */
const subnav = (current: string, ...labels: string[]): Content =>
  html`<nav class="subnav"><div class="subnav-tabs">${labels.map((label) => html`<button type="button" ${label === current && html`class="active" aria-current="page"`}>${label}</button>`)}</div></nav>`

/**
 * `state` goes straight to the frame as layout classes. The average receipt fits the other two
 * figures: 6,342,500 / 87 is about 72,900.
 */
export function overview(state = ''): Markup {
  // The extra cell with the button stands under the empty last heading, so five data cells and one
  // button match the six headings.
  const rows = SALES.map(
    (cells) =>
      html`<tr>${cells.map((cell) => html`<td>${cell}</td>`)}<td><button type="button" class="text-button small" data-action="receipt">Open</button></td></tr>`,
  )
  return shell(
    'Overview',
    html`<main class="main">
      <div class="stats">${stat('Sales', 'Rp 6.342.500', html`<span class="up">▲ 12% on last Tuesday</span>`)}${stat('Receipts', '87', html`<span class="up">▲ 6</span>`)}${stat('Average receipt', 'Rp 72.900', html`<span class="up">▲ 4%</span>`)}${stat('Margin', '61,4%', html`<span class="down">▼ 1,2 pt</span>`)}</div>
      <div class="columns"><section class="panel"><h3>Last 7 days, Rp million</h3><div class="bars">${DAYS.map(bar)}</div></section>
      <section class="panel"><h3>Best sellers</h3>${listGroup(BEST.map(([title, subtitle, amount], at) => listRow({ leading: html`<span class="avatar">${at + 1}</span>`, title, subtitle, trailing: amount })))}</section></div>
      <section class="panel"><h3>Latest sales</h3>${table(['Receipt', 'Time', 'For', 'Paid by', 'Total', ''], rows)}</section></main>`,
    { state, subnav: subnav('Today', 'Today', 'Yesterday', 'This week', 'This month') },
  )
}
