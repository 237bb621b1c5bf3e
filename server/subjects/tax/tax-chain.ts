import { createHash } from 'node:crypto'
import { shiftDay } from '../../../shared/core/business-day.ts'
import { zonedStart } from '../../../shared/plugins/l10n_id/months.ts'
import { PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { localParts } from '../../../shared/receipts/fiscal-month.ts'
import type { ReceiptRow } from '../../../shared/receipts/rows.ts'
import { placesNear } from '../../../shared/receipts/scope.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import { keptList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'
import { runInSteps } from '../../steps.ts'

/**
 * The history of receipts as a chain: the seal of each holds that of the one before, so that a receipt which is changed,
 * left out or slipped in later breaks it from there on.
 */

/** Seals of some receipts in a row, one after the other in one text. */
interface Block {
  /** How many receipts stand before it. */
  from: number
  seals: string
}

const LIST = 'tax-chain'
const SEAL = 16
const SEALED_TOGETHER = 100
/** A block that holds nobody up. */
const BLOCK = 1_000

/** What the tax office reads of a receipt. */
function factsOf(sale: ReceiptRow): unknown[] {
  const { id, type, storeId, at, total, tax, serviceCharge } = sale
  const { number = null, originalSaleId = null, void: voided = false } = sale as unknown as Record<string, unknown>
  const lines = (sale.lines ?? []).map((line) => [line.total, line.tax, line.taxClass ?? null])
  return [id, type, number, storeId, at, total, tax, serviceCharge, originalSaleId, voided, lines]
}

const sealOf = (before: string, sale: ReceiptRow) =>
  createHash('sha256')
    .update(before + JSON.stringify(factsOf(sale)))
    .digest('hex')
    .slice(0, SEAL)

interface VerifyScope {
  storeId: string
  from: string
  to: string
  timeZone: string
}

const blocksOf = keptList<Block>(LIST)

export function taxChain(shop: Shop) {
  const list = blocksOf(shop)
  const sealed = () =>
    list
      .all()
      .sort((a, b) => a.from - b.from)
      .map(({ seals }) => seals)
      .join('')
  /** How far it goes, read once for each block. */
  let end = { blocks: -1, count: 0, last: '' }

  function endNow(): typeof end {
    const blocks = shop.lists.get(LIST)?.size ?? 0
    if (blocks !== end.blocks) {
      const known = sealed()
      end = { blocks, count: known.length / SEAL, last: known.slice(-SEAL) }
    }
    return end
  }

  /** Seals some of what was sold since; an old shop that turns the plugin on has years of it. */
  function sealBlock(): boolean {
    const { blocks, count, last: before } = endNow()
    let last = before
    const seals: string[] = []
    for (const sale of shop.state.sales.slice(count, count + BLOCK)) {
      last = sealOf(last, sale)
      seals.push(last)
    }
    if (!seals.length) return false
    list.put(String(count), { from: count, seals: seals.join('') })
    end = { blocks: blocks + 1, count: count + seals.length, last }
    return true
  }

  function* sealing(): Generator<void> {
    while (sealBlock()) yield
  }

  /** Seals all that was sold, and tells how many receipts that are. */
  async function seal(): Promise<number> {
    await runInSteps(sealing())
    return endNow().count
  }

  /** Seals the receipts of a while together, so that a busy evening writes no more than it sells. */
  function sealSome(): void {
    const { sales, stores } = shop.state
    if (sales.length - endNow().count < SEALED_TOGETHER) return
    if (stores.some(({ id }) => pluginActive(shop.state, PLUGIN, id))) sealBlock()
  }

  function* verifying({ storeId, from, to, timeZone }: VerifyScope) {
    const known = sealed()
    const { sales } = shop.state
    const near = placesNear(shop.state, zonedStart(from, timeZone), zonedStart(shiftDay(to, 1), timeZone))
    const isAsked = (place: number) => {
      const sale = sales[place] as ReceiptRow
      if (sale.storeId !== storeId) return false
      const { date } = localParts(sale.at, timeZone)
      return date >= from && date <= to
    }
    const [first = 0, last = -1] = [near.find(isAsked), near.findLast(isAsked)]
    const sealAt = (place: number) => known.slice(place * SEAL, (place + 1) * SEAL)
    let checked = 0
    for (let place = first; place <= last; place++) {
      checked += 1
      const before = place ? sealAt(place - 1) : ''
      if (sealOf(before, sales[place] as ReceiptRow) !== sealAt(place)) return { checked, break: { seq: place + 1 } }
      yield
    }
    // Sealed once, and gone since.
    const lost = known.length / SEAL > sales.length
    return { checked, ...(lost && { break: { seq: sales.length + 1 } }) }
  }

  /** Whether the receipts of a store between two days are those that were sealed. */
  async function verify(scope: VerifyScope) {
    await seal()
    return runInSteps(verifying(scope))
  }

  return { seal, sealSome, verify }
}
