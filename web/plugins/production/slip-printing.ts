import { findById } from '../../../shared/core/validate.ts'
import { forPrinter } from '../../../shared/documents/paper.ts'
import { productionActive, productionSetting } from '../../../shared/plugins/production/settings.ts'
import { type StationPrinter, stationList } from '../../../shared/schemas/stations.ts'
import type { State } from '../../../shared/state/model.ts'
import type { KitchenOrder } from '../../../shared/tickets/rows.ts'
import { isAboutTicket } from '../../../shared/tickets/station-picture.ts'
import { isTrainingState, trainingOutputAllowed } from '../../../shared/training/sandbox.ts'
import type { Client } from '../../client/client.ts'
import { type SyncingClient, syncInBackground } from '../../client/sync-briefly.ts'
import type { PrintQueue } from '../../documents/dispatch.ts'
import { t } from '../../i18n.ts'
import { kitchenPrintDocument } from '../../kitchen/slip-print.ts'
import { stationLabel } from '../../kitchen/slip-words.ts'
import { type NetworkPrinter, SILENCE } from './network-printer.ts'
import { until } from './until.ts'

/** Prints each slip at its station. A slip that fails stays marked until it is out. */

interface PrintingDeps {
  queue: PrintQueue
  network: NetworkPrinter
  /** The app takes papers into its queue also where nothing could ever print them. */
  hasPrinter(): boolean
  /** A command is under way, or nobody is signed in who could give one. */
  isBusy(): boolean
}

interface PrintOptions {
  /** Somebody asks for it by hand, also where slips don't print by themselves. */
  force?: boolean
  /** The number of a reprint. */
  copy?: number
}

interface Printed {
  ok: string[]
  failed: Array<{ name: string; error: string }>
}

/** What is only practised leaves the kitchen alone, unless the shop wants to see it there. */
const printsByItself = (state: State): boolean =>
  productionSetting(state, 'autoPrint') && (!isTrainingState(state) || trainingOutputAllowed(state, 'printAsync', null))

const ID_TAIL = 6
const MAX_ERROR = 200
/** So long a slip that was cut off is looked for. After that, the guests have said what never came. */
const CUT_OFF_MS = 30 * 60_000

type PrintingClient = SyncingClient & Pick<Client, 'state' | 'command' | 'errorText' | 'render' | 'toast'>

export function createSlipPrinting(client: PrintingClient, deps: PrintingDeps) {
  /** For each printer at work, its last slip: the next one waits for that. */
  const lanes = new Map<string, Promise<unknown>>()
  const underWay = new Set<string>()

  /** Records how a slip came out. One that only a screen shows is on no paper. */
  async function record(orderId: string, transport: 'tcp' | 'system' | 'screen', error = ''): Promise<void> {
    await until(() => !deps.isBusy())
    try {
      const data = {
        orderId,
        ok: !error && transport !== 'screen',
        transport,
        ...(error && { error: error.slice(0, MAX_ERROR) }),
      }
      await client.command('production.printed', data, { background: true })
    } catch {
      // The paper is what counts.
    }
    client.render()
  }

  async function printNet(slip: KitchenOrder, printer: object, copy: number): Promise<void> {
    const { businessName } = client.state.settings
    const slips =
      slip.printMode === 'item' && slip.lines.length > 1
        ? slip.lines.map((line) => ({ ...slip, lines: [line] }))
        : [slip]
    const papers = slips.map((one) => forPrinter(kitchenPrintDocument(one, { businessName, copy })))
    const copies = copy ? 1 : (slip.copies ?? 1)
    const jobs = Array.from({ length: copies }, () => papers).flat()
    let error = ''
    for (const [at, paper] of jobs.entries()) {
      const isLast = at === jobs.length - 1
      // A slow printer may have the paper out after all: that is recorded, so that nobody prints it again.
      error = await deps.network.print({ ...paper, printer }, () => isLast && record(slip.id, 'tcp'))
      if (error) break
    }
    await record(slip.id, 'tcp', error)
    if (error) throw new Error(error)
  }

  async function printQueued(queue: PrintQueue, slip: KitchenOrder, copy: number): Promise<void> {
    const name = slip.ticketName || (slip.ticketId ?? slip.id).slice(-ID_TAIL)
    await queue.submit({
      kind: 'kitchen',
      id: copy ? `${slip.id}:copy-${copy}` : slip.id,
      label: t('hw.label.kitchen', { station: stationLabel(slip), name }),
      destination: slip.stationId,
      payload: forPrinter(kitchenPrintDocument(slip, { businessName: client.state.settings.businessName, copy })),
    })
    await handPrinted(slip)
  }

  /** Takes the mark off a slip that the queue has, or that was printed from the kitchen's page: nobody prints it again. */
  async function handPrinted({ id, printStatus }: KitchenOrder): Promise<void> {
    if (printStatus === 'failed') await record(id, 'system')
  }

  /** The printer that every till with the app reaches, where its station has one. */
  function printerOf({ stationId }: KitchenOrder): StationPrinter | undefined {
    const printer = findById(stationList(client.state), stationId)?.printer
    return printer?.type === 'tcp' ? printer : undefined
  }

  /** How this device prints a slip; null where only the kitchen's page can. */
  function wayOf(slip: KitchenOrder, copy: number): { lane: string; print(): Promise<void> } | null {
    const printer = printerOf(slip)
    if (printer && deps.network.available()) {
      return { lane: `${printer.host}:${printer.port}`, print: () => printNet(slip, printer, copy) }
    }
    const { queue } = deps
    return queue.available() ? { lane: 'queue', print: () => printQueued(queue, slip, copy) } : null
  }

  /** Whether this device prints the slip by itself. */
  function comesOut(slip: KitchenOrder): boolean {
    const way = printsByItself(client.state) && wayOf(slip, 0)
    return Boolean(way) && (toNetwork(slip) || deps.hasPrinter())
  }

  /** Whether the station works from paper, and this device can't print. */
  const staysUnprinted = (slip: KitchenOrder): boolean =>
    printsByItself(client.state) && !wayOf(slip, 0) && printerOf(slip) !== undefined

  /**
   * A slip that cancels dishes comes after the failed ones of its order: else their paper comes later, and the dishes are cooked.
   * What the kitchen has begun from its screen needs no paper.
   */
  function withWaiting(slip: KitchenOrder): KitchenOrder[] {
    const cancels = slip.lines.some(({ quantity }) => quantity < 0)
    const sameOrder = ({ ticketId, saleId }: KitchenOrder) =>
      ticketId === slip.ticketId && (ticketId !== null || saleId === slip.saleId)
    const isDue = (row: KitchenOrder) =>
      sameOrder(row) && row.stationId === slip.stationId && row.status === 'new' && row.printStatus === 'failed'
    return cancels ? [...client.state.kitchenOrders.filter(isDue), slip] : [slip]
  }

  /** A printer that doesn't answer keeps no other waiting; its own slips come out in order. */
  async function printSlips(slips: readonly KitchenOrder[], { force, copy = 0 }: PrintOptions = {}): Promise<Printed> {
    const printed: Printed = { ok: [], failed: [] }
    if (!force && !printsByItself(client.state)) return printed

    async function printOne(slip: KitchenOrder): Promise<void> {
      // A printer that only kept silent may have printed the slip: marked as a copy, it is no second order to the cook.
      const again = !force && slip.prints?.at(-1)?.error === SILENCE
      const way = wayOf(slip, again ? 2 : copy)
      if (!force && staysUnprinted(slip)) await record(slip.id, 'screen')
      if (!way || underWay.has(slip.id)) return
      underWay.add(slip.id)
      const turn = (lanes.get(way.lane) ?? Promise.resolve()).then(way.print)
      lanes.set(
        way.lane,
        turn.catch(() => undefined),
      )
      const name = stationLabel(slip)
      try {
        await turn
        printed.ok.push(name)
      } catch (error) {
        printed.failed.push({ name, error: client.errorText(error) })
      } finally {
        underWay.delete(slip.id)
      }
    }

    await Promise.all((force ? slips : slips.flatMap(withWaiting)).map(printOne))
    if (printed.failed.length) {
      const stations = printed.failed.map(({ name }) => name).join(', ')
      client.toast(t('plugin.production.print.failed', { stations }), { error: true })
      client.render()
    }
    return printed
  }

  const toNetwork = (slip: KitchenOrder): boolean => deps.network.available() && printerOf(slip) !== undefined

  /** Slips that were on their way when this device was closed: nobody hears any more whether they came out. */
  let cutOff: ReadonlySet<string> | undefined
  function findCutOff(): ReadonlySet<string> {
    const { state, envelope } = client
    if (!printsByItself(state)) return new Set()
    const since = Date.now() - CUT_OFF_MS
    const slips = state.kitchenOrders.filter(
      (slip) => slip.deviceId === envelope?.deviceId && Date.parse(slip.createdAt) > since && toNetwork(slip),
    )
    return new Set(slips.map(({ id }) => id))
  }

  /** Slips that never came out. None where the shop at work has its stations switched off: nothing there could print them. */
  function failed(): KitchenOrder[] {
    const { state, page } = client
    if (!productionActive(state, page.activeStore)) return []
    cutOff ??= findCutOff()
    return state.kitchenOrders.filter(
      ({ id, prints, printStatus, closedAt }) =>
        !closedAt && (printStatus === 'failed' || (!prints && cutOff?.has(id))),
    )
  }

  /** The failed slips of a ticket, or the one slip with this id: a message and a sale at the counter have no ticket. */
  const failedSlips = (id: string): KitchenOrder[] =>
    failed().filter((slip) => isAboutTicket(slip, id) || slip.id === id)

  /**
   * The failed slips that this device has to print: its own, and those that browsers and phones leave to a till. Two papers would
   * have a dish cooked twice.
   */
  const slipsHere = (): KitchenOrder[] =>
    failed().filter((slip) => {
      const last = slip.prints?.at(-1)
      return last?.transport === 'screen' ? toNetwork(slip) : (last ?? slip).deviceId === client.envelope?.deviceId
    })

  /** The failed slips of a ticket that this device can print; a browser leaves them to the kitchen's page. */
  async function toPrintAgain(id: string): Promise<KitchenOrder[]> {
    // A colleague may have printed some meanwhile.
    await syncInBackground(client)
    const slips = failedSlips(id).filter((slip) => !underWay.has(slip.id))
    const here = slips.filter((slip) => wayOf(slip, 0))
    if (slips.length && !here.length) throw new Error(t('plugin.production.stations.printerBrowser'))
    return here
  }

  /** Tells which slips are out after all. */
  function report({ ok }: Printed): void {
    client.render()
    if (ok.length) client.toast(t('plugin.production.print.done', { stations: ok.join(', ') }))
  }

  const retry = async (ticketId: string): Promise<void> =>
    report(await printSlips(await toPrintAgain(ticketId), { force: true }))

  /** Prints slips as copies, since their first paper may have come out after all. */
  async function reprint(ticketId: string): Promise<void> {
    const copies: Array<{ slip: KitchenOrder; copy: number }> = []
    for (const { id } of await toPrintAgain(ticketId)) {
      await client.command('production.reprint', { orderId: id })
      const slip = client.state.kitchenOrders.find((row) => row.id === id)
      if (slip) copies.push({ slip, copy: slip.reprints?.at(-1)?.copy ?? 2 })
    }
    const all = await Promise.all(copies.map(({ slip, copy }) => printSlips([slip], { force: true, copy })))
    report({ ok: all.flatMap(({ ok }) => ok), failed: [] })
  }

  return { printSlips, comesOut, staysUnprinted, handPrinted, failedSlips, slipsHere, retry, reprint }
}
