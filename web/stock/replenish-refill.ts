import { findById } from '../../shared/core/validate.ts'
import { REPLENISH_METHODS } from '../../shared/schemas/stores.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { RefillLine, RefillProposal } from '../../shared/stock/refill.ts'
import { REPLENISH_DEFAULTS } from '../../shared/stock/replenish.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import { formatDate, formatNumber, type TextKey, t } from '../i18n.ts'
import { field } from '../ui/fields.ts'
import { html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { type Buttons, listRow, primary } from '../ui/kit.ts'
import type { Piece } from '../ui/live.ts'
import { empty, notice } from '../ui/states.ts'
import { createProposedLines, linesCard, slotKey, slotLabel, whenMade } from './replenish-lines.ts'
import type { Made, ReplenishReportsReader } from './replenish-reports.ts'
import type { ReplenishView } from './replenish-view.ts'

/** What a shop takes from the store that supplies it, ready to be asked for. */

const BASIS_LENGTH = 120
/** Quantities come from sums of thousandths. */
const TOLERANCE = 1e-9

interface RefillDeps {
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
  const nameOf = (storeId: string) => nameOfStore(client.state, storeId)
  const own = () => findById(client.state.stores, view.storeId)
  const others = () => client.state.stores.filter(({ id, active }) => id !== view.storeId && active !== false)
  const onlyOther = () => (others().length === 1 ? others()[0]?.id : undefined)
  const sourceNow = () => view.sourceId || own()?.replenishFrom || onlyOther() || ''
  const methodNow = () => view.method || own()?.replenishMethod || REPLENISH_DEFAULTS.method
  const proposedLines = createProposedLines(client, view, 'r')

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
    return proposedLines.line(row, t('rp.lineHelp', { stock, incoming, source, need }), row.sourceStock)
  }

  /** What the source lacks, as far as the next tab names it: of the rest, the shop has enough. */
  function countMissing({ toOrder }: RefillProposal): number {
    if (!toOrder.length) return 0
    const { suppliers = [], insufficient = [] } = reports.report('to-order', { storeId: view.storeId }).value ?? {}
    const named = new Set([...suppliers.flatMap(({ lines }) => lines), ...insufficient].map(slotKey))
    return toOrder.filter((row) => named.has(slotKey(row))).length
  }

  function leftToOrder(count: number): Piece {
    return html`<div class="list-group">${listRow({
      title: t('rp.toOrderLeft', { count }),
      subtitle: t('rp.toOrderLeftHelp'),
      leading: uiIcon('delivery'),
      action: 'rp-tab',
      id: 'toorder',
    })}</div>`
  }

  function proposed(value: RefillProposal): Piece {
    const lines = linesOf(value)
    const skipped = value.lines.length - lines.length
    const missing = countMissing(value)
    const basis = value.method === 'max' ? 'rp.basis.max' : 'rp.basis.sales'
    return [
      lines.length > 0
        ? linesCard({
            title: t('rp.proposal', { source: nameOf(value.sourceId) }),
            help: t(basis, { since: formatDate(value.since, { dateStyle: 'medium' }) }),
            lines: lines.map(line),
          })
        : !missing && empty(t('rp.nothing'), '', { icon: 'check' }),
      skipped > 0 && notice(t('rp.skipped', { count: skipped })),
      missing > 0 && leftToOrder(missing),
    ]
  }

  const content = (): Piece => [
    choices(),
    sourceNow() ? whenMade(proposal(), proposed) : notice(t('rp.noSource'), 'warn'),
  ]

  const heading = (): Buttons => sourceNow() && linesOf(proposal().value).length > 0 && primary(t('rp.send'), 'rp-send')

  async function send(): Promise<void> {
    const { value } = proposal()
    const wanted = proposedLines.wanted(linesOf(value))
    const beyond = wanted.find(({ quantity, sourceStock }) => quantity > sourceStock + TOLERANCE)
    if (beyond) {
      throw new Error(t('rp.err.aboveSource', { name: slotLabel(beyond), max: formatNumber(beyond.sourceStock) }))
    }
    await client.command('staff.transfer.request', {
      id: client.uid(),
      storeId: view.storeId,
      sourceStoreId: sourceNow(),
      lines: wanted.map(({ itemId, variantId, quantity }) => ({
        itemId,
        ...(variantId !== null && { variantId }),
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
