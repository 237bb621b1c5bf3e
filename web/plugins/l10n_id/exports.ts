/*
 * Turns the figures of the shown month into documents to preview and print, and saves its data as
 * files. A preview builds a document in two forms, HTML and plain text, and its submit button
 * hands both to `print`, which chooses between the browser and the native app. Files take another
 * path: the server builds the CSV files whole, while the JSON file is put together here from pages
 * of transactions. Handlers ask `shownMonth` when they run, so they follow the month on screen
 * without keeping a copy.
 */
import { ppnTable, sptpdRows } from '../../../shared/plugins/l10n_id/exports.ts'
import type { PpnRecap } from '../../../shared/plugins/l10n_id/ppn.ts'
import type { ActionTable, Client } from '../../client/client.ts'
import { type Bridge, callApp } from '../../device/hardware/bridge.ts'
import { withParams } from '../../device/transport.ts'
import { t } from '../../i18n.ts'
import { download } from '../../shell/files.ts'
import { type Content, fill, html, type Markup, raw } from '../../ui/html.ts'
import { type IconName, uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow } from '../../ui/kit.ts'
import { API_ROOT, type Monthly, type TransactionsPage } from './answers.ts'
import { ppnFigures } from './month.ts'
import { formatMoment, monthName, taxClassName, taxPanel, taxText } from './words.ts'

/** Prints and files of a month, for the tax office and the accountant. All figures come from the server. */

const PAGE_SIZE = 1_000
/**
 * Used both in the stylesheet and as the id of the element that `printInBrowser` adds, so the
 * width and padding rule finds its target.
 */
const PRINT_ID = 'print-receipt'

/** Receipts keep the paper of their roll: only these documents are on A4. */
export const FISCAL_PRINT_CSS = `@page fiscal-recap{size:A4;margin:14mm}
@media print{
html #${PRINT_ID}{width:auto;padding:0}
.fiscal-document{page:fiscal-recap;color:#000;font:11pt/1.35 sans-serif}
.fiscal-document h1{margin:0 0 4mm;font-size:16pt}
.fiscal-document h2{margin:6mm 0 1mm;font-size:12pt}
.fiscal-document .list-group{border:0;border-radius:0;background:none;box-shadow:none}
.fiscal-document .list-row{display:flex;gap:8mm;min-height:0;padding:2mm 0;border:0;border-bottom:1px solid;break-inside:avoid}
.fiscal-document .list-text{flex:1;min-width:0;overflow-wrap:anywhere}
.fiscal-document .list-title,.fiscal-document .list-subtitle{display:block;color:inherit;white-space:normal}
.fiscal-document .list-trailing{white-space:nowrap;color:inherit}
}`

/**
 * Both forms are built from the same recap, since only `print` decides which of them is needed.
 */
interface PrintedDocument {
  html: Markup
  /** For printers that can't print HTML. */
  text: string
}

/**
 * What the file routes answer, and also what `saveJson` builds itself, so that both end in
 * `saveFile`.
 */
interface TaxFile {
  filename: string
  body: string
  contentType: string
}

/**
 * `shownMonth` gives null when no month is shown. Within a month, `monthly` and `ppn` can each be
 * null on their own, so every preview checks its own part.
 */
export interface ExportsDeps {
  document: Document
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  shownMonth(): { storeId: string; month: string; monthly: Monthly | null; ppn: PpnRecap | null } | null
}

type ExportsClient = Pick<Client, 'request' | 'showModal' | 'toast' | 'money'>

const amountHtml = (text: string) => html`<span class="amount">${text}</span>`
/**
 * Tests for an empty string, so a tax number that was not filled in prints as a dash and not as a
 * gap after its label.
 */
const orDash = (value: string) => value || '—'

export function createExports(client: ExportsClient, { document, bridge, shownMonth }: ExportsDeps) {
  const { money } = client

  // ---------- on paper ----------

  const documentHtml = (title: string, rows: Content) =>
    html`<article class="fiscal-document"><h1>${title}</h1>${rows}</article>`

  // Maps the recap to titles and formatted amounts once, then lays them out twice, so the HTML and
  // the text can't show different figures.
  function printedRecap({ status, closedAt, recap }: Monthly): PrintedDocument {
    const { storeName, npwpd, nitku, month } = recap
    // Any status other than `closed` prints as provisional; the closing time is read only for a
    // closed month.
    const statusText =
      status === 'closed' ? taxText('print.closed', { when: formatMoment(closedAt) }) : taxText('print.provisional')
    // Each row brings a key, which selects its text under `print.`, and parameters. Tax class and
    // month arrive as codes and are swapped for readable names; a parameter that is absent adds no
    // name.
    const figures = sptpdRows(recap).map(({ key, value, params }) => {
      const names = {
        ...(params.taxClass && { taxClass: taxClassName(params.taxClass) }),
        ...(params.month && { month: monthName(params.month) }),
      }
      return { title: taxText(`print.${key}`, names), value: money(value) }
    })
    const head = listGroup([
      listRow({ title: storeName, subtitle: `NPWPD ${orDash(npwpd)} · NITKU ${orDash(nitku)}` }),
      listRow({ title: taxText('month'), trailing: monthName(month) }),
      listRow({ title: statusText }),
    ])
    const rows = figures.map(({ title, value }) => listRow({ title, trailing: amountHtml(value) }))
    const lines = figures.map(({ title, value }) => `${title}: ${value}`)
    return {
      html: documentHtml(taxText('recap'), html`${head}<h2>${taxText('print.figures')}</h2>${listGroup(rows)}`),
      text: [taxText('recap'), `${storeName} · ${monthName(month)}`, ...lines].join('\n'),
    }
  }

  // The HTML reuses the figures of the panel, so paper and screen agree. The text has one line per
  // row of `ppnTable`, then the total.
  function printedPpn(recap: PpnRecap): PrintedDocument {
    const { storeName, npwp, month, totals } = recap
    const head = listGroup([
      listRow({ title: storeName, subtitle: taxText('ppn.npwp', { npwp: orDash(npwp) }) }),
      listRow({ title: taxText('month'), trailing: monthName(month) }),
    ])
    // A row with rate 11, for example, starts with `PPN 11%: ` and ends with the formatted amount.
    const lines = ppnTable(recap).map(({ rate, ppn }) => `PPN ${rate}%: ${money(ppn)}`)
    return {
      html: documentHtml(
        taxText('ppn.title'),
        html`${head}<h2>${taxText('ppn.group')}</h2>${ppnFigures(recap, money)}`,
      ),
      text: [
        taxText('ppn.title'),
        `${storeName} · ${monthName(month)}`,
        ...lines,
        `${taxText('ppn.total')}: ${money(totals.ppn)}`,
      ].join('\n'),
    }
  }

  function printInBrowser(markup: Markup): void {
    // The holder stays in the page after printing, so the one from the last print is removed
    // first; otherwise two elements would share the id. A holder for labels goes too, so that it
    // can't end up on the same printout.
    for (const id of [PRINT_ID, 'print-labels']) document.getElementById(id)?.remove()
    const holder = document.createElement('div')
    holder.id = PRINT_ID
    // Hides the copy from screen readers, which would otherwise meet the document a second time.
    holder.setAttribute('aria-hidden', 'true')
    // The style sits inside the holder and is removed with it. `raw` passes the CSS on as it is,
    // without escaping.
    fill(holder, html`<style>${raw(FISCAL_PRINT_CSS)}</style>${markup}`)
    document.body.append(holder)
    // Comes after the append, because the browser prints what the page holds at that moment.
    document.defaultView?.print()
  }

  // Without the native app the browser prints the HTML form, and the text is not used.
  function print(printout: PrintedDocument): void {
    if (!bridge.native()) {
      printInBrowser(printout.html)
      return
    }
    // The app gets both forms and the CSS as a separate field, since the HTML of the document has
    // no style element of its own.
    const job = { text: printout.text, html: printout.html.text, css: FISCAL_PRINT_CSS, printer: { type: 'system' } }
    const { warning } = callApp(bridge, 'print', 'printer.failed', job)
    // A warning replaces the message that the print dialog is open, so only one toast appears.
    if (warning) client.toast(String(warning), { error: true })
    else client.toast(t('printer.dialogOpen'))
  }

  const openPreview = (title: string, printout: PrintedDocument) =>
    client.showModal(title, printout.html, () => print(printout), {
      wide: true,
      submit: taxText('print.action'),
      name: 'fiscal-preview',
    })

  // ---------- in files ----------

  const requestRoute = (route: string, params: object = {}) => {
    // Adds store and month to each request, so callers pass only what is special to a route, such
    // as `limit` and `after`. Those are spread last and would win over a field of the same name.
    const { storeId, month } = shownMonth() ?? {}
    return client.request('GET', withParams(`${API_ROOT}/${route}`, { storeId, month, ...params }))
  }

  function saveFile({ filename, body, contentType }: TaxFile): void {
    download(document, filename, body, contentType)
    client.toast(taxText('export.done'))
  }

  // The server supplies name, content and type of the file; nothing is changed on the way to the
  // download.
  const exportFile = async (route: string) => saveFile((await requestRoute(route)) as TaxFile)

  /** Saves the file only after all pages have arrived: half a month could be taken for a whole one. */
  async function saveJson(): Promise<void> {
    const shown = shownMonth()
    if (!shown) return
    const firstPage = (await requestRoute('transactions', { limit: PAGE_SIZE })) as TransactionsPage
    // Copied, so that adding later pages leaves the first answer as it came.
    const rows = [...firstPage.rows]
    // `next` is the cursor for the following page, and the loop ends when a page brings none. If
    // the server fills its pages, 2,300 transactions take three requests, with 1,000, 1,000 and
    // 300 rows. A request that fails throws out of the loop, so nothing is saved.
    for (let { next } = firstPage; next; ) {
      const page = (await requestRoute('transactions', { limit: PAGE_SIZE, after: next })) as TransactionsPage
      rows.push(...page.rows)
      next = page.next
    }
    // The range comes from the first page, while `total` counts the rows that were collected.
    const { storeId, from, to } = firstPage
    const body = JSON.stringify({ storeId, from, to, total: rows.length, rows }, null, 2)
    saveFile({ filename: `pbjt-${shown.storeId}-${shown.month}.json`, body, contentType: 'application/json' })
  }

  const fileRow = (title: string, action: string, icon: IconName, subtitle: string) =>
    listRow({ title, subtitle, leading: uiIcon(icon), action })

  // `canPrint` removes only the preview row; the three downloads are offered either way.
  function exportsPanel(month: string, canPrint: boolean): Markup {
    const help = taxText('export.help', { month: monthName(month) })
    return taxPanel(
      'exports',
      taxText('exports'),
      listGroup([
        canPrint && fileRow(taxText('print.preview'), 'fiscal-preview', 'print', taxText('print.help')),
        fileRow(taxText('export.recapCsv'), 'fiscal-export-recap', 'download', help),
        fileRow(taxText('export.transactionsCsv'), 'fiscal-export-csv', 'download', help),
        fileRow(taxText('export.transactionsJson'), 'fiscal-export-json', 'download', help),
      ]),
      taxText('exports.help'),
    )
  }

  // Takes the month from the recap itself, so the help text names the month of these figures.
  function ppnPanel(recap: PpnRecap): Markup {
    const files = listGroup([
      fileRow(taxText('ppn.preview'), 'fiscal-ppn-preview', 'print', taxText('print.help')),
      fileRow(
        taxText('ppn.csv'),
        'fiscal-ppn-csv',
        'download',
        taxText('export.help', { month: monthName(recap.month) }),
      ),
    ])
    return taxPanel('ppn', taxText('ppn.group'), html`${ppnFigures(recap, money)}${files}`, taxText('ppn.help'))
  }

  // The previews do nothing while their part of the month is not loaded. The keys must match the
  // action names of the rows in both panels.
  const actions: ActionTable = {
    'fiscal-preview': () => {
      const monthly = shownMonth()?.monthly
      if (monthly) openPreview(taxText('print.preview'), printedRecap(monthly))
    },
    'fiscal-ppn-preview': () => {
      const ppn = shownMonth()?.ppn
      if (ppn) openPreview(taxText('ppn.preview'), printedPpn(ppn))
    },
    'fiscal-export-csv': () => exportFile('transactions.csv'),
    'fiscal-export-recap': () => exportFile('monthly.csv'),
    'fiscal-ppn-csv': () => exportFile('ppn.csv'),
    'fiscal-export-json': saveJson,
  }
  return { exportsPanel, ppnPanel, actions }
}
