import { forPrinter, type PrintPayload, printerConfig } from '../../shared/documents/paper.ts'
import type { Client } from '../client/client.ts'
import { type Bridge, callApp } from '../device/hardware/bridge.ts'
import type { TextKey } from '../i18n.ts'
import { fill, raw } from '../ui/html.ts'

/** A paper on its way to the cashier's printer, unless it names another. No route opens the cash drawer. */
export interface PrintJob {
  kind: 'receipt' | 'test' | 'bill' | 'order' | 'zreport' | 'kitchen' | 'statement' | 'settlement'
  /** Of the sale, the ticket or the order. */
  id: string
  revision?: number
  documentKind?: string
  label: string
  payload: PrintPayload
  /** The same paper asked for twice under one id comes out once. */
  requestId?: string
  /** The printer of a preparation station. */
  destination?: string
  quiet?: boolean
  /** What the app's own print says of it. */
  words?: { sent: TextKey; failed: TextKey }
}

/** The app's queue of printers, which remembers each job until it is out. */
export interface PrintQueue {
  available(): boolean
  /** Fails when the job wasn't taken. */
  submit(job: Omit<PrintJob, 'quiet' | 'words'> & { destination: string }): Promise<unknown>
}

export interface DispatchDeps {
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  printBrowser(markup: string): unknown
  queue: PrintQueue
}

export type Route = 'queued' | 'native' | 'browser'

const PRINT_ID = 'print-receipt'
const ROLL_MM = 80
/** What a printer leaves blank on both sides of a roll. */
const EDGES_MM = 4
const PX_PER_MM = 96 / 25.4

/** Paper from a roll is as long as what is on it; a style sheet alone can only name fixed lengths. */
function fitPage(paper: HTMLElement, widthMm: number): void {
  const rule = paper.ownerDocument.createElement('style')
  rule.textContent = `@page { size: ${widthMm}mm ${Math.ceil(paper.offsetHeight / PX_PER_MM) + 1}mm }`
  paper.append(rule)
}

/** Shows the browser's print dialog for one paper; the print styles hide the rest of the page. */
export async function printBrowser(page: Document, markup: string, widthMm = ROLL_MM): Promise<void> {
  for (const id of [PRINT_ID, 'print-labels']) page.getElementById(id)?.remove()
  const paper = page.createElement('div')
  paper.id = PRINT_ID
  paper.setAttribute('aria-hidden', 'true')
  if (widthMm !== ROLL_MM) paper.style.width = `${widthMm - EDGES_MM}mm`
  fill(paper, raw(markup))
  page.body.append(paper)
  // A logo that is not decoded yet would be missing on the paper.
  await Promise.allSettled([...paper.querySelectorAll('img')].map((image) => image.decode()))
  fitPage(paper, widthMm)
  page.defaultView?.print()
}

export function createDispatch(client: Pick<Client, 'state' | 't' | 'toast'>, deps: DispatchDeps) {
  const { t, toast } = client

  function printNative({ payload, words }: PrintJob): void {
    const message = { ...payload, printer: printerConfig(client.state.settings) }
    const { warning, pending } = callApp(deps.bridge, 'print', words?.failed ?? 'printer.failed', message)
    if (warning) toast(String(warning), { error: true })
    else toast(t(pending ? 'printer.dialogOpen' : (words?.sent ?? 'printer.sent')))
  }

  /** The queue where the app has one, else the app's own print, else the browser's dialog. */
  return async function dispatch(asked: PrintJob): Promise<Route> {
    const { quiet, words: _words, ...job } = { ...asked, payload: forPrinter(asked.payload) }
    if (deps.queue.available()) {
      await deps.queue.submit({ destination: 'cashier', ...job })
      if (!quiet) toast(t('hw.toast.queued'))
      return 'queued'
    }
    if (deps.bridge.native()) {
      printNative({ ...asked, ...job })
      return 'native'
    }
    await deps.printBrowser(job.payload.html)
    return 'browser'
  }
}
