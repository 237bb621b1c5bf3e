import { type PrintPayload, printerConfig, withPrinterText } from '../../shared/documents/paper.ts'
import type { Client } from '../client/client.ts'
import { type Bridge, callApp } from '../device/hardware/bridge.ts'
import type { TextKey } from '../i18n.ts'
import { fill, raw } from '../ui/html.ts'

/**
 * A document to print, on the cashier's printer unless `destination` names another. Printing never opens the cash
 * drawer.
 */
export interface PrintJob {
  kind: 'receipt' | 'test' | 'bill' | 'order' | 'zreport' | 'kitchen' | 'statement' | 'settlement'
  /** The id of the sale, ticket or order. */
  id: string
  revision?: number
  documentKind?: string
  label: string
  payload: PrintPayload
  /** Jobs with the same request id are printed once. */
  requestId?: string
  /** The printer of a preparation station. */
  destination?: string
  quiet?: boolean
  /** Messages for the app's own print function. */
  words?: { sent: TextKey; failed: TextKey }
}

/** The app's print queue, which stores each job until it is printed. */
export interface PrintQueue {
  available(): boolean
  /** Rejects if the job wasn't accepted. */
  submit(job: Omit<PrintJob, 'quiet' | 'words'> & { destination: string }): Promise<unknown>
}

export interface PrintingDeps {
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  printBrowser(markup: string): unknown
  queue: PrintQueue
}

export type PrintRoute = 'queued' | 'native' | 'browser'

const PRINT_ELEMENT_ID = 'print-receipt'
const ROLL_WIDTH_MM = 80
/** Blank margins of a printer, both sides together. */
const MARGINS_MM = 4
const PX_PER_MM = 96 / 25.4

/** Makes the page as long as its content, for paper from a roll. A style sheet alone can only set fixed lengths. */
function setPageSize(paper: HTMLElement, widthMm: number): void {
  const rule = paper.ownerDocument.createElement('style')
  rule.textContent = `@page { size: ${widthMm}mm ${Math.ceil(paper.offsetHeight / PX_PER_MM) + 1}mm }`
  paper.append(rule)
}

/** Opens the browser's print dialog for one document; the print styles hide the rest of the page. */
export async function printBrowser(page: Document, markup: string, widthMm = ROLL_WIDTH_MM): Promise<void> {
  for (const id of [PRINT_ELEMENT_ID, 'print-labels']) page.getElementById(id)?.remove()
  const paper = page.createElement('div')
  paper.id = PRINT_ELEMENT_ID
  paper.setAttribute('aria-hidden', 'true')
  if (widthMm !== ROLL_WIDTH_MM) paper.style.width = `${widthMm - MARGINS_MM}mm`
  fill(paper, raw(markup))
  page.body.append(paper)
  // A logo that is not decoded yet would be missing on the paper.
  await Promise.allSettled([...paper.querySelectorAll('img')].map((image) => image.decode()))
  setPageSize(paper, widthMm)
  page.defaultView?.print()
}

/** Returns a function that prints a document. */
export function createDispatch(client: Pick<Client, 'state' | 't' | 'toast'>, deps: PrintingDeps) {
  const { t, toast } = client

  function printNative({ payload, words }: PrintJob): void {
    const message = { ...payload, printer: printerConfig(client.state.settings) }
    const { warning, pending } = callApp(deps.bridge, 'print', words?.failed ?? 'printer.failed', message)
    if (warning) toast(String(warning), { error: true })
    else toast(t(pending ? 'printer.dialogOpen' : (words?.sent ?? 'printer.sent')))
  }

  /** Prints by the app's queue if it has one, else by the app's print function, else by the browser's dialog. */
  return async function dispatch(request: PrintJob): Promise<PrintRoute> {
    const { quiet, words: _words, ...job } = { ...request, payload: withPrinterText(request.payload) }
    if (deps.queue.available()) {
      await deps.queue.submit({ destination: 'cashier', ...job })
      if (!quiet) toast(t('hw.toast.queued'))
      return 'queued'
    }
    if (deps.bridge.native()) {
      printNative({ ...request, ...job })
      return 'native'
    }
    await deps.printBrowser(job.payload.html)
    return 'browser'
  }
}
