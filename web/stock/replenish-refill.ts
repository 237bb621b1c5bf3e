import { findById } from '../../shared/core/validate.ts'
import { REPLENISH_METHODS } from '../../shared/schemas/stores.ts'
import type { RefillLine, RefillProposal } from '../../shared/stock/refill.ts'
import { REPLENISH_DEFAULTS } from '../../shared/stock/replenish.ts'
import type { Client } from '../app/client.ts'
import type { FieldListener } from '../app/screen.ts'
import { formatDate, formatNumber, type TextKey, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { type Buttons, listRow, primary } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { empty, notice } from '../ui/states.ts'
import {
  lineLabel,
  linesCard,
  loadingLines,
  quantityBox,
  restockLine,
  slotKey,
  stepOf,
  typedNumber,
} from './replenish-lines.ts'
import type { Made, ReplenishReportsReader } from './replenish-reports.ts'
import type { ReplenishView } from './replenish-view.ts'

/** What a shop takes from the store that supplies it, ready to be asked for. */

const BASIS_LENGTH = 120
/** Quantities come from sums of thousandths. */
const TOLERANCE = 1e-9

export interface RefillDeps {
  reports: ReplenishReportsReader
  /** What was typed no longer fits the lines. */
  forgetTyped(): void
  /** Draws the page anew once a command has used what was typed. */
  done(): void
}

export function createRefillTab(
  client: Pick<Client, 'state' | 'command' | 'uid' | 'toast' | 'render'>,
  view: ReplenishView,
  { reports, forgetTyped, done }: RefillDeps,
) {
  const nameOf = (storeId: string) => findById(client.state.stores, storeId)?.name ?? storeId
  const own = () => findById(client.state.stores, view.storeId)
  const others = () => client.state.stores.filter(({ id, active }) => id !== view.storeId && active !== false)
  const onlyOther = () => (others().length === 1 ? others()[0]?.id : undefined)
  const sourceNow = () => view.sourceId || own()?.replenishFrom || onlyOther() || ''
  const methodNow = () => view.method || own()?.replenishMethod || REPLENISH_DEFAULTS.method
  const boxId = (line: RefillLine) => `r:${slotKey(line)}`

  const proposal = (): Made<RefillProposal> =>
    reports.report('replenish', { storeId: view.storeId, sourceId: sourceNow(), method: methodNow() })

  /** A transfer names the variant of an item that has some. */
  const sendable = ({ itemId, variantId }: RefillLine) =>
    variantId !== null || !findById(client.state.items, itemId)?.variants?.length

  const linesOf = (made: RefillProposal | undefined) => made?.lines.filter(sendable) ?? []

  function choices(): Markup {
    const method = methodNow()
    const options = [{ id: '', name: t('rp.chooseSource') }, ...others()]
    return html`<div class="form-grid restock-choices">${field('rpSource', t('rp.source'), sourceNow(), 'select', { options })}${field(
      'rpMethod',
      t('rp.method'),
      method,
      'select',
      {
        options: REPLENISH_METHODS.map((id) => ({ id, name: t(`rp.method.${id}`) })),
        help: t(`rp.method.${method}.help` as TextKey),
      },
    )}</div>`
  }

  function line(row: RefillLine): Markup {
    const [stock, incoming, source, need] = [row.stock, row.incoming, row.sourceStock, row.need].map((value) =>
      formatNumber(value),
    )
    const id = boxId(row)
    const value = view.drawn.get(id) ?? row.quantity
    const label = lineLabel(row)
    return restockLine({
      title: label,
      help: t('rp.lineHelp', { stock, incoming, source, need }),
      out: row.stock <= 0,
      boxes: quantityBox({
        id,
        label: t('common.quantity'),
        of: label,
        value,
        max: row.sourceStock,
        step: stepOf(client, row.itemId),
      }),
    })
  }

  function leftToOrder({ toOrder }: RefillProposal): Piece {
    if (!toOrder.length) return ''
    return html`<div class="list-group">${listRow({
      title: t('rp.toOrderLeft', { count: toOrder.length }),
      subtitle: t('rp.toOrderLeftHelp'),
      leading: uiIcon('delivery'),
      action: 'rp-tab',
      id: 'toorder',
    })}</div>`
  }

  function proposed(): Piece {
    const { value, error } = proposal()
    if (error) return notice(error, 'error')
    if (!value) return loadingLines()
    const lines = linesOf(value)
    const skipped = value.lines.length - lines.length
    const basis = value.method === 'max' ? 'rp.basis.max' : 'rp.basis.sales'
    return [
      lines.length > 0
        ? linesCard({
            title: t('rp.proposal', { source: nameOf(value.sourceId) }),
            help: t(basis, { since: formatDate(value.since, { dateStyle: 'medium' }) }),
            lines: lines.map(line),
          })
        : empty(t('rp.nothing'), '', { icon: 'check' }),
      skipped > 0 && notice(t('rp.skipped', { count: skipped })),
      leftToOrder(value),
    ]
  }

  const content = (): Piece => [choices(), sourceNow() ? proposed() : notice(t('rp.noSource'), 'warn')]

  const heading = (): Buttons => sourceNow() && linesOf(proposal().value).length > 0 && primary(t('rp.send'), 'rp-send')

  async function send(): Promise<void> {
    const { value } = proposal()
    const wanted = linesOf(value).flatMap((row) => {
      const quantity = typedNumber(view.typed.get(boxId(row)) ?? String(row.quantity))
      return quantity !== null && quantity > 0 ? [{ row, quantity }] : []
    })
    if (!wanted.length) throw new Error(t('rp.err.nothingToSend'))
    const beyond = wanted.find(({ row, quantity }) => quantity > row.sourceStock + TOLERANCE)
    if (beyond) {
      const { row } = beyond
      throw new Error(t('rp.err.aboveSource', { name: lineLabel(row), max: formatNumber(row.sourceStock) }))
    }
    await client.command('staff.transfer.request', {
      id: client.uid(),
      storeId: view.storeId,
      sourceStoreId: sourceNow(),
      lines: wanted.map(({ row, quantity }) => ({
        itemId: row.itemId,
        ...(row.variantId !== null && { variantId: row.variantId }),
        quantity,
      })),
      origin: 'replenish',
      basis: (value?.basis ?? methodNow()).slice(0, BASIS_LENGTH),
    })
    done()
    client.toast(t('rp.sent', { count: wanted.length }))
  }

  const choose = (key: 'sourceId' | 'method') => (select: HTMLInputElement) => {
    view[key] = select.value
    forgetTyped()
    client.render()
  }

  return {
    content,
    heading,
    actions: { 'rp-send': send },
    change: [
      { in: 'page:replenish', on: '[name="rpSource"]', run: choose('sourceId') },
      { in: 'page:replenish', on: '[name="rpMethod"]', run: choose('method') },
    ] satisfies FieldListener[],
  }
}
