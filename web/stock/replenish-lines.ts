import { findById } from '../../shared/core/validate.ts'
import type { SlotName } from '../../shared/stock/replenish.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { numberInput } from '../ui/fields.ts'
import { attributes, type Content, classes, factLine, html, type Markup } from '../ui/html.ts'
import { live, type Piece } from '../ui/live.ts'
import { isFraction, quantityStep } from '../ui/number-field.ts'
import { notice, skeleton } from '../ui/states.ts'
import type { Made } from './replenish-reports.ts'

/** Lines of the restocking page: what runs low, why, and how much of it somebody wants. */

/** What somebody typed on the page, by the id of its field: it outlives a look at another page. */
export type TypedById = Map<string, string>

type Slot = Pick<SlotName, 'itemId' | 'variantId'>

export const slotKey = ({ itemId, variantId }: Slot): string => `${itemId}|${variantId ?? '_'}`

export const slotLabel = ({ name, variantName }: Pick<SlotName, 'name' | 'variantName'>): string =>
  variantName && variantName !== name ? `${name} · ${variantName}` : name

export const stepOf = ({ state }: Pick<Client, 'state'>, itemId: string): number =>
  quantityStep(findById(state.items, itemId)?.soldByWeight)

interface QuantityBox {
  /** Also the key by which the typed text is kept. */
  id: string
  /** In a sheet, which reads its form. */
  name?: string
  label: string
  /** Read aloud: what the quantity is of. */
  of: string
  value: string | number
  max?: number | undefined
  /** The smallest part of it that is counted. */
  step: number
}

export function quantityBox({ id, name, label, of, value, max, step }: QuantityBox): Markup {
  const inputmode = isFraction(step) ? 'decimal' : 'numeric'
  const ownAttrs = { id, name, min: 0, max, step, inputmode, 'aria-label': of }
  const input = numberInput({ value, ownAttrs, attrs: { 'data-restock': true, 'data-goods': step === 1 } })
  return html`<div class="field tf tf-input"><div class="tf-box">${input}</div><label for="${id}">${label}</label></div>`
}

interface RestockLine {
  title: string
  help?: Content
  /** Nothing is left to sell. */
  out?: boolean
  boxes: Content
}

export const restockLine = ({ title, help, out, boxes }: RestockLine): Markup =>
  html`<div class="${classes('list-row restock-line', out && 'is-out')}"><span class="list-text"><span class="list-title">${title}</span>${
    help && html`<span class="list-subtitle">${factLine(help)}</span>`
  }</span><span class="restock-boxes">${boxes}</span></div>`

interface Proposed extends SlotName {
  quantity: number
  stock: number
}

/** Lines that a part of the page proposes: somebody may want another quantity of each. */
export function createProposedLines(
  client: Pick<Client, 'state'>,
  view: Readonly<{ typed: TypedById; drawn: TypedById }>,
  part: string,
) {
  const boxId = (row: Proposed) => `${part}:${slotKey(row)}`

  function line(row: Proposed, help: string, max?: number): Markup {
    const [id, of] = [boxId(row), slotLabel(row)]
    const value = view.drawn.get(id) ?? row.quantity
    const boxes = quantityBox({ id, label: t('common.quantity'), of, value, max, step: stepOf(client, row.itemId) })
    return restockLine({ title: of, help, out: row.stock <= 0, boxes })
  }

  /** Those of which somebody wants some, with how much. */
  function wanted<Row extends Proposed>(rows: readonly Row[]): Row[] {
    const found = rows.flatMap((row) => {
      const quantity = Number(view.typed.get(boxId(row)) ?? row.quantity)
      return quantity > 0 ? [{ ...row, quantity }] : []
    })
    if (!found.length) throw new Error(t('rp.err.nothingToSend'))
    return found
  }

  return { line, wanted }
}

/** A line that runs out names it before the figures. */
interface LinesCard {
  title: string
  help?: Content | undefined
  lines: readonly Markup[]
  foot?: Markup | false
}

export const linesCard = ({ title, help, lines, foot }: LinesCard): Markup =>
  live(
    'section',
    { class: 'panel restock-card' },
    html`<h2>${title}</h2>`,
    Boolean(help) && html`<p class="muted">${help}</p>`,
    live('div', { class: 'list-group' }, lines),
    foot,
  )

/** What a report says, once it is there. */
export function whenMade<Report>({ value, error }: Made<Report>, draw: (report: Report) => Piece): Piece {
  if (error) return notice(error, 'error')
  if (value) return draw(value)
  return html`<section class="panel" ${attributes({ 'aria-busy': 'true', 'aria-label': t('rp.loading') })}>${skeleton('rows')}</section>`
}
