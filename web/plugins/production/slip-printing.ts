import { findById } from '../../../shared/core/validate.ts'
import { withPrinterText } from '../../../shared/documents/paper.ts'
import { productionActive, productionSetting } from '../../../shared/plugins/production/settings.ts'
import { type StationPrinter, stationList } from '../../../shared/schemas/stations.ts'
import type { State } from '../../../shared/state/model.ts'
import type { KitchenOrder } from '../../../shared/tickets/rows.ts'
import { isAboutTicket, slipsBefore } from '../../../shared/tickets/station-picture.ts'
import { isTrainingState, trainingOutputAllowed } from '../../../shared/training/sandbox.ts'
import type { Client } from '../../client/client.ts'
import { type SyncingClient, syncInBackground } from '../../client/sync-briefly.ts'
import type { PrintQueue } from '../../documents/printing.ts'
import { t } from '../../i18n.ts'
import { kitchenPrintDocument } from '../../kitchen/slip-print.ts'
import { stationLabel } from '../../kitchen/slip-words.ts'
import { type NetworkPrinter, TIMEOUT_ERROR } from './network-printer.ts'
import { waitUntil } from './wait-until.ts'

/** Prints each slip at its station. A slip that fails stays marked until it is printed. */

export interface SlipQueue extends PrintQueue {
  /** Prints slips again whose last job failed. */
  retryFailed(slipIds: readonly string[]): void
}

interface PrintingDeps {
  queue: SlipQueue
  network: NetworkPrinter
  /** Asked separately, since the app's queue accepts papers even if there is no printer. */
  hasPrinter(): boolean
  /** A command is under way, or nobody is signed in who could give one. */
  isBusy(): boolean
}

interface PrintOptions {
  /** Prints even if automatic printing is off, because somebody asked for it. */
  force?: boolean
  /** The number of a reprint. */
  copy?: number
}

interface PrintResult {
  ok: string[]
  failed: Array<{ name: string; error: string }>
}

/** In training, slips are printed only if the shop allows it. */
const printsAutomatically = (state: State): boolean =>
  productionSetting(state, 'autoPrint') && (!isTrainingState(state) || trainingOutputAllowed(state, 'printAsync', null))

const SHORT_ID_LENGTH = 6
const MAX_ERROR_LENGTH = 200
/** Older slips aren't checked for interrupted prints: by then, the guests have asked for their dishes. */
const MAX_INTERRUPTED_MS = 30 * 60_000

/** Names how many papers of the slip came out before the error, so that each till prints only the others. */
const errorAfter = (count: number, total: number, error: string): string =>
  count ? `✓ ${count}/${total} · ${error}` : error
const countPrinted = (error: string): number => Number(/^✓ (\d+)/.exec(error)?.[1] ?? 0)

type PrintingClient = SyncingClient & Pick<Client, 'state' | 'command' | 'errorText' | 'render' | 'toast'>

export function createSlipPrinting(client: PrintingClient, deps: PrintingDeps) {
  /** The last job of each printer. The next one waits for it. */
  const lanes = new Map<string, Promise<unknown>>()
  const printingIds = new Set<string>()
  const startedAt = Date.now()

  /** Records the result of a print. Transport `screen` means that the slip was shown, but not printed. */
  async function recordPrint(orderId: string, transport: 'tcp' | 'system' | 'screen', error = ''): Promise<void> {
    await waitUntil(() => !deps.isBusy())
    try {
      const data = {
        orderId,
        ok: !error && transport !== 'screen',
        transport,
        ...(error && { error: error.slice(0, MAX_ERROR_LENGTH) }),
      }
      await client.command('production.printed', data, { background: true })
    } catch {
      // Printing goes on even if its result can't be recorded.
    }
    client.render()
  }

  /** Prints on the station's network printer. Throws if that fails. */
  async function printNet(slip: KitchenOrder, printer: object, copyNumber: number): Promise<void> {
    const { state } = client
    const slips =
      slip.printMode === 'item' && slip.lines.length > 1
        ? slip.lines.map((line) => ({ ...slip, lines: [line] }))
        : [slip]
    const copies = copyNumber ? 1 : (slip.copies ?? 1)
    const papers = Array.from({ length: copies }, () => slips).flat()
    const errors = slip.prints?.map((attempt) => attempt.error ?? '') ?? []
    const printedCount = copyNumber ? 0 : Math.max(0, ...errors.map(countPrinted))
    const mayBePrinted = (index: number) =>
      isInterrupted(slip) || errors.includes(errorAfter(index, papers.length, TIMEOUT_ERROR))
    let error = ''
    for (const [index, part] of papers.entries()) {
      if (index < printedCount) continue
      // Marked as a copy, so that the cook doesn't take it for another order.
      const copy = copyNumber || (mayBePrinted(index) ? 2 : 0)
      const paper = withPrinterText(kitchenPrintDocument(state, part, { copy }))
      const isLast = index === papers.length - 1
      // A slow printer may finish after the timeout. That is recorded too, so that nobody prints the slip again.
      error = await deps.network.print({ ...paper, printer }, () => isLast && recordPrint(slip.id, 'tcp'))
      if (error) {
        error = errorAfter(index, papers.length, error)
        break
      }
    }
    await recordPrint(slip.id, 'tcp', error)
    if (error) throw new Error(error)
  }

  async function printByQueue(queue: PrintQueue, slip: KitchenOrder, copyNumber: number): Promise<void> {
    const name = slip.ticketName || (slip.ticketId ?? slip.id).slice(-SHORT_ID_LENGTH)
    await queue.submit({
      kind: 'kitchen',
      id: copyNumber ? `${slip.id}:copy-${copyNumber}` : slip.id,
      label: t('hw.label.kitchen', { station: stationLabel(slip), name }),
      destination: slip.stationId,
      payload: withPrinterText(kitchenPrintDocument(client.state, slip, { copy: copyNumber })),
    })
    await clearPrintFailure(slip)
  }

  /**
   * Called if the print queue has taken the slip, or if it was printed from the kitchen page, so that nobody prints it
   * again.
   */
  async function clearPrintFailure({ id, printStatus }: KitchenOrder): Promise<void> {
    if (printStatus === 'failed') await recordPrint(id, 'system')
  }

  /** Network printers can be reached from every till that has the app. */
  function findNetworkPrinter({ stationId }: KitchenOrder): StationPrinter | undefined {
    const printer = findById(stationList(client.state), stationId)?.printer
    return printer?.type === 'tcp' ? printer : undefined
  }

  /**
   * Returns null if this device reaches neither the station's printer nor a print queue. The kitchen page prints by a
   * way of its own.
   */
  function findPrintWay(slip: KitchenOrder, copyNumber: number): { lane: string; print(): Promise<void> } | null {
    const printer = findNetworkPrinter(slip)
    if (printer && deps.network.available()) {
      return { lane: `${printer.host}:${printer.port}`, print: () => printNet(slip, printer, copyNumber) }
    }
    const { queue } = deps
    return queue.available() ? { lane: 'queue', print: () => printByQueue(queue, slip, copyNumber) } : null
  }

  /** True if this device prints the slip automatically. */
  function willPrint(slip: KitchenOrder): boolean {
    const way = printsAutomatically(client.state) && findPrintWay(slip, 0)
    return Boolean(way) && (usesNetwork(slip) || deps.hasPrinter())
  }

  /**
   * True if the slip should be printed automatically on the station's network printer, but this device can't print it.
   */
  const staysUnprinted = (slip: KitchenOrder): boolean =>
    printsAutomatically(client.state) && !findPrintWay(slip, 0) && findNetworkPrinter(slip) !== undefined

  /**
   * Puts the failed slips of an order before one that cancels some of its dishes. If they came later, the dishes would
   * be cooked.
   */
  function withFailedSlips(slip: KitchenOrder): KitchenOrder[] {
    if (!slip.lines.some(({ quantity }) => quantity < 0)) return [slip]
    const earlierSlips = slipsBefore(client.state, slip)
    deps.queue.retryFailed(earlierSlips.map(({ id }) => id))
    return [...earlierSlips.filter(({ printStatus }) => printStatus === 'failed'), slip]
  }

  /** Printers work in parallel, and each prints its slips in order. */
  async function printSlips(
    slips: readonly KitchenOrder[],
    { force, copy: copyNumber = 0 }: PrintOptions = {},
  ): Promise<PrintResult> {
    const result: PrintResult = { ok: [], failed: [] }
    if (!force && !printsAutomatically(client.state)) return result

    async function printOne(slip: KitchenOrder): Promise<void> {
      const way = findPrintWay(slip, copyNumber)
      if (!force && staysUnprinted(slip)) await recordPrint(slip.id, 'screen')
      if (!way || printingIds.has(slip.id)) return
      printingIds.add(slip.id)
      const job = (lanes.get(way.lane) ?? Promise.resolve()).then(way.print)
      lanes.set(
        way.lane,
        job.catch(() => undefined),
      )
      const name = stationLabel(slip)
      try {
        await job
        result.ok.push(name)
      } catch (error) {
        result.failed.push({ name, error: client.errorText(error) })
      } finally {
        printingIds.delete(slip.id)
      }
    }

    await Promise.all((force ? slips : slips.flatMap(withFailedSlips)).map(printOne))
    if (result.failed.length) {
      const stations = result.failed.map(({ name }) => name).join(', ')
      client.toast(t('plugin.production.print.failed', { stations }), { error: true })
      client.render()
    }
    return result
  }

  const usesNetwork = (slip: KitchenOrder): boolean =>
    deps.network.available() && findNetworkPrinter(slip) !== undefined

  /**
   * True if the slip was being printed when this device was closed, so that its result is unknown. The tills of the room
   * may bring it back some time after the start.
   */
  function isInterrupted(slip: KitchenOrder): boolean {
    const age = startedAt - Date.parse(slip.createdAt)
    const isOwn = slip.deviceId === client.envelope?.deviceId
    return !slip.prints && isOwn && age > 0 && age < MAX_INTERRUPTED_MS && usesNetwork(slip)
  }

  /**
   * Slips that failed, or whose print was interrupted. Empty if the current store has turned its stations off, since it
   * couldn't print them.
   */
  function allFailedSlips(): KitchenOrder[] {
    const { state, page } = client
    if (!productionActive(state, page.activeStore)) return []
    const isAutomatic = printsAutomatically(state)
    return state.kitchenOrders.filter(
      (slip) => !slip.closedAt && (slip.printStatus === 'failed' || (isAutomatic && isInterrupted(slip))),
    )
  }

  /** Takes the id of a ticket, or of a slip: messages and sales at the counter have no ticket. */
  const failedSlips = (id: string): KitchenOrder[] =>
    allFailedSlips().filter((slip) => isAboutTicket(slip, id) || slip.id === id)

  /**
   * Failed slips that this device should print: its own, and those that browsers and phones leave to a till. A slip
   * that is printed twice would be cooked twice.
   */
  const slipsToPrint = (): KitchenOrder[] =>
    allFailedSlips().filter((slip) => {
      const lastPrint = slip.prints?.at(-1)
      return lastPrint?.transport === 'screen'
        ? usesNetwork(slip)
        : (lastPrint ?? slip).deviceId === client.envelope?.deviceId
    })

  /**
   * Finds failed slips of a ticket that this device can print. Throws if there are some, but it can print none of them.
   */
  async function findPrintable(id: string): Promise<KitchenOrder[]> {
    // A colleague may have printed some meanwhile.
    await syncInBackground(client)
    const slips = [...new Set(failedSlips(id).flatMap(withFailedSlips))].filter((slip) => !printingIds.has(slip.id))
    const printable = slips.filter((slip) => findPrintWay(slip, 0))
    if (slips.length && !printable.length) throw new Error(t('plugin.production.stations.printerBrowser'))
    return printable
  }

  function reportPrinted({ ok }: PrintResult): void {
    client.render()
    if (ok.length) client.toast(t('plugin.production.print.done', { stations: ok.join(', ') }))
  }

  const retryFailedSlips = async (ticketId: string): Promise<void> =>
    reportPrinted(await printSlips(await findPrintable(ticketId), { force: true }))

  /** Marks the slips as copies, since the first ones may have been printed after all. */
  async function reprintFailedSlips(ticketId: string): Promise<void> {
    const copies: Array<{ slip: KitchenOrder; copy: number }> = []
    for (const { id } of await findPrintable(ticketId)) {
      await client.command('production.reprint', { orderId: id })
      const slip = client.state.kitchenOrders.find((row) => row.id === id)
      if (slip) copies.push({ slip, copy: slip.reprints?.at(-1)?.copy ?? 2 })
    }
    const results = await Promise.all(copies.map(({ slip, copy }) => printSlips([slip], { force: true, copy })))
    reportPrinted({ ok: results.flatMap(({ ok }) => ok), failed: [] })
  }

  return {
    printSlips,
    willPrint,
    staysUnprinted,
    clearPrintFailure,
    failedSlips,
    slipsToPrint,
    retryFailedSlips,
    reprintFailedSlips,
  }
}
