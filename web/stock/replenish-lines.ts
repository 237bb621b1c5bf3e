import { findById } from '../../shared/core/validate.ts'
import type { SlotName } from '../../shared/stock/replenish.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { numberInput } from '../ui/fields.ts'
import { attributes, type Content, classes, factLine, html, type Markup } from '../ui/html.ts'
import { live, type Piece } from '../ui/live.ts'
import { isFraction, quantityStep } from '../ui/number-field.ts'
import { notice, skeleton } from '../ui/states.ts'
import type { ReportResult } from './replenish-reports.ts'

/** Lines of the restocking page, with quantities that can be changed. */

/** Typed text by field id. It is kept while another page is open. */
export type TypedById = Map<string, string>

type Slot = Pick<SlotName, 'itemId' | 'variantId'>

export const slotKey = ({ itemId, variantId }: Slot): string => `${itemId}|${variantId ?? '_'}`

export const slotLabel = ({ name, variantName }: Pick<SlotName, 'name' | 'variantName'>): string =>
  variantName && variantName !== name ? `${name} · ${variantName}` : name

export const quantityStepOf = ({ state }: Pick<Client, 'state'>, itemId: string): number =>
  quantityStep(findById(state.items, itemId)?.soldByWeight)

interface QuantityBox {
  /** Also the key of the typed text in `TypedById`. */
  id: string
  /** Only needed in sheets, which read their form. */
  name?: string
  label: string
  /** For screen readers; names the goods. */
  ariaLabel: string
  value: string | number
  max?: number | undefined
  /** Smallest part that can be entered. */
  step: number
}

export function quantityBox({ id, name, label, ariaLabel, value, max, step }: QuantityBox): Markup {
  const inputmode = isFraction(step) ? 'decimal' : 'numeric'
  const ownAttrs = { id, name, min: 0, max, step, inputmode, 'aria-label': ariaLabel }
  const input = numberInput({ value, ownAttrs, attrs: { 'data-restock': true, 'data-goods': step === 1 } })
  return html`<div class="field tf tf-input"><div class="tf-box">${input}</div><label for="${id}">${label}</label></div>`
}

interface RestockLine {
  title: string
  help?: Content
  /** Out of stock. */
  isOut?: boolean
  boxes: Content
}

export const restockLine = ({ title, help, isOut, boxes }: RestockLine): Markup =>
  html`<div class="${classes('list-row restock-line', isOut && 'is-out')}"><span class="list-text"><span class="list-title">${title}</span>${
    help && html`<span class="list-subtitle">${factLine(help)}</span>`
  }</span><span class="restock-boxes">${boxes}</span></div>`

interface ProposedLine extends SlotName {
  quantity: number
  stock: number
}

/** Proposed lines of one tab, whose quantities can be changed. */
export function createProposedLines(
  client: Pick<Client, 'state'>,
  view: Readonly<{ typed: TypedById; initialTyped: TypedById }>,
  tabPrefix: string,
) {
  const boxId = (row: ProposedLine) => `${tabPrefix}:${slotKey(row)}`

  function line(row: ProposedLine, help: string, max?: number): Markup {
    const [id, itemLabel] = [boxId(row), slotLabel(row)]
    const value = view.initialTyped.get(id) ?? row.quantity
    const boxes = quantityBox({
      id,
      label: t('common.quantity'),
      ariaLabel: itemLabel,
      value,
      max,
      step: quantityStepOf(client, row.itemId),
    })
    return restockLine({ title: itemLabel, help, isOut: row.stock <= 0, boxes })
  }

  /** Returns the lines with a quantity above 0, as it was typed. Throws if there are none. */
  function requestedLines<Row extends ProposedLine>(rows: readonly Row[]): Row[] {
    const lines = rows.flatMap((row) => {
      const quantity = Number(view.typed.get(boxId(row)) ?? row.quantity)
      return quantity > 0 ? [{ ...row, quantity }] : []
    })
    if (!lines.length) throw new Error(t('rp.err.nothingToSend'))
    return lines
  }

  return { line, requestedLines }
}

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

/** Draws a report, its error, or a placeholder while it is loading. */
export function renderReport<Report>({ value, error }: ReportResult<Report>, draw: (report: Report) => Piece): Piece {
  if (error) return notice(error, 'error')
  if (value) return draw(value)
  return html`<section class="panel" ${attributes({ 'aria-busy': 'true', 'aria-label': t('rp.loading') })}>${skeleton('rows')}</section>`
}
