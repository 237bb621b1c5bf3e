import { createHash } from 'node:crypto'
import { shiftDay } from '../../../shared/core/business-day.ts'
import { zonedStart } from '../../../shared/plugins/l10n_id/months.ts'
import { PLUGIN } from '../../../shared/plugins/l10n_id/rules.ts'
import { localParts } from '../../../shared/receipts/fiscal-month.ts'
import type { ReceiptRow } from '../../../shared/receipts/rows.ts'
import { placesNear } from '../../../shared/receipts/scope.ts'
import { pluginActive } from '../../../shared/schemas/hooks.ts'
import { defineList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'
import { runInSteps } from '../../steps.ts'

/** A hash chain over all receipts: changing, removing or inserting one breaks it from there on. */

/** The seals of consecutive receipts, joined. */
interface Block {
  /** Index of the first receipt. */
  from: number
  seals: string
}

const CHAIN_LIST = 'tax-chain'
const SEAL_LENGTH = 16
const MIN_BLOCK = 100
/** Small enough not to delay other requests. */
const MAX_BLOCK = 1_000

/** The members of a receipt that matter to the tax office. */
function sealedFacts(sale: ReceiptRow): unknown[] {
  const { id, type, storeId, at, total, tax, serviceCharge } = sale
  const { number = null, originalSaleId = null, void: voided = false } = sale as unknown as Record<string, unknown>
  const lines = (sale.lines ?? []).map((line) => [line.total, line.tax, line.taxClass ?? null])
  return [id, type, number, storeId, at, total, tax, serviceCharge, originalSaleId, voided, lines]
}

const computeSeal = (previousSeal: string, sale: ReceiptRow) =>
  createHash('sha256')
    .update(previousSeal + JSON.stringify(sealedFacts(sale)))
    .digest('hex')
    .slice(0, SEAL_LENGTH)

interface VerifyScope {
  storeId: string
  from: string
  to: string
  timeZone: string
}

const storedBlocks = defineList<Block>(CHAIN_LIST)

export function createTaxChain(shop: Shop) {
  const list = storedBlocks(shop)
  const readSeals = () =>
    list
      .all()
      .sort((a, b) => a.from - b.from)
      .map(({ seals }) => seals)
      .join('')
  /** The end of the chain, read again if blocks were added. */
  let chainEnd = { blocks: -1, count: 0, last: '' }

  function currentEnd(): typeof chainEnd {
    const blocks = shop.lists.get(CHAIN_LIST)?.size ?? 0
    if (blocks !== chainEnd.blocks) {
      const seals = readSeals()
      chainEnd = { blocks, count: seals.length / SEAL_LENGTH, last: seals.slice(-SEAL_LENGTH) }
    }
    return chainEnd
  }

  /**
   * Seals the next receipts, and returns false if there are none. After the plugin is turned on, there may be years of
   * them.
   */
  function sealBlock(): boolean {
    const { blocks, count, last: before } = currentEnd()
    let last = before
    const seals: string[] = []
    for (const sale of shop.state.sales.slice(count, count + MAX_BLOCK)) {
      last = computeSeal(last, sale)
      seals.push(last)
    }
    if (!seals.length) return false
    list.put(String(count), { from: count, seals: seals.join('') })
    chainEnd = { blocks: blocks + 1, count: count + seals.length, last }
    return true
  }

  function* sealing(): Generator<void> {
    while (sealBlock()) yield
  }

  /** Seals all receipts, and returns their number. */
  async function seal(): Promise<number> {
    await runInSteps(sealing())
    return currentEnd().count
  }

  /**
   * Seals the next receipts if a shop uses the plugin and `MIN_BLOCK` are waiting: writing once per sale would be too
   * much on a busy evening.
   */
  function sealIfDue(): void {
    const { sales, stores } = shop.state
    if (sales.length - currentEnd().count < MIN_BLOCK) return
    if (stores.some(({ id }) => pluginActive(shop.state, PLUGIN, id))) sealBlock()
  }

  function* verifying({ storeId, from, to, timeZone }: VerifyScope) {
    const seals = readSeals()
    const { sales } = shop.state
    const near = placesNear(shop.state, zonedStart(from, timeZone), zonedStart(shiftDay(to, 1), timeZone))
    const isInScope = (place: number) => {
      const sale = sales[place] as ReceiptRow
      if (sale.storeId !== storeId) return false
      const { date } = localParts(sale.at, timeZone)
      return date >= from && date <= to
    }
    const [first = 0, last = -1] = [near.find(isInScope), near.findLast(isInScope)]
    const sealAt = (place: number) => seals.slice(place * SEAL_LENGTH, (place + 1) * SEAL_LENGTH)
    let checked = 0
    for (let place = first; place <= last; place++) {
      checked += 1
      const before = place ? sealAt(place - 1) : ''
      if (computeSeal(before, sales[place] as ReceiptRow) !== sealAt(place))
        return { checked, break: { seq: place + 1 } }
      yield
    }
    // Sealed receipts at the end are missing.
    const lost = seals.length / SEAL_LENGTH > sales.length
    return { checked, ...(lost && { break: { seq: sales.length + 1 } }) }
  }

  /** Checks that a shop's receipts in a period are those that were sealed. */
  async function verify(scope: VerifyScope) {
    await seal()
    return runInSteps(verifying(scope))
  }

  return { seal, sealIfDue, verify }
}
