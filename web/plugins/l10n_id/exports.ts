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
import { type Monthly, ROOT, type TransactionsPage } from './answers.ts'
import { ppnFigures } from './month.ts'
import { moment, monthName, taxClassName, taxPanel, x } from './words.ts'

/** The month on paper and in files, for the tax office and the accountant. All of it says what the server answered. */

const ROWS_AT_ONCE = 1_000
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

interface PrintedDocument {
  html: Markup
  /** For a printer that takes no more. */
  text: string
}

interface TaxFile {
  filename: string
  body: string
  contentType: string
}

export interface ExportsDeps {
  document: Document
  bridge: Pick<Bridge, 'native' | 'bridgeCall'>
  shown(): { storeId: string; month: string; monthly: Monthly | null; ppn: PpnRecap | null } | null
}

type ExportsClient = Pick<Client, 'request' | 'showModal' | 'toast' | 'money'>

const amount = (text: string) => html`<span class="amount">${text}</span>`
const number = (value: string) => value || '—'

export function createExports(client: ExportsClient, { document, bridge, shown }: ExportsDeps) {
  const { money } = client

  // ---------- on paper ----------

  const paper = (title: string, rows: Content) =>
    html`<article class="fiscal-document"><h1>${title}</h1>${rows}</article>`

  function printedRecap({ status, closedAt, recap }: Monthly): PrintedDocument {
    const { storeName, npwpd, nitku, month } = recap
    const state = status === 'closed' ? x('print.closed', { when: moment(closedAt) }) : x('print.provisional')
    const figures = sptpdRows(recap).map(({ key, value, params }) => {
      const names = {
        ...(params.taxClass && { taxClass: taxClassName(params.taxClass) }),
        ...(params.month && { month: monthName(params.month) }),
      }
      return { title: x(`print.${key}`, names), value: money(value) }
    })
    const head = listGroup([
      listRow({ title: storeName, subtitle: `NPWPD ${number(npwpd)} · NITKU ${number(nitku)}` }),
      listRow({ title: x('month'), trailing: monthName(month) }),
      listRow({ title: state }),
    ])
    const rows = figures.map(({ title, value }) => listRow({ title, trailing: amount(value) }))
    const lines = figures.map(({ title, value }) => `${title}: ${value}`)
    return {
      html: paper(x('recap'), html`${head}<h2>${x('print.figures')}</h2>${listGroup(rows)}`),
      text: [x('recap'), `${storeName} · ${monthName(month)}`, ...lines].join('\n'),
    }
  }

  function printedPpn(recap: PpnRecap): PrintedDocument {
    const { storeName, npwp, month, totals } = recap
    const head = listGroup([
      listRow({ title: storeName, subtitle: x('ppn.npwp', { npwp: number(npwp) }) }),
      listRow({ title: x('month'), trailing: monthName(month) }),
    ])
    const lines = ppnTable(recap).map(({ rate, ppn }) => `PPN ${rate}%: ${money(ppn)}`)
    return {
      html: paper(x('ppn.title'), html`${head}<h2>${x('ppn.group')}</h2>${ppnFigures(recap, money)}`),
      text: [
        x('ppn.title'),
        `${storeName} · ${monthName(month)}`,
        ...lines,
        `${x('ppn.total')}: ${money(totals.ppn)}`,
      ].join('\n'),
    }
  }

  function printBrowser(markup: Markup): void {
    for (const id of [PRINT_ID, 'print-labels']) document.getElementById(id)?.remove()
    const holder = document.createElement('div')
    holder.id = PRINT_ID
    holder.setAttribute('aria-hidden', 'true')
    fill(holder, html`<style>${raw(FISCAL_PRINT_CSS)}</style>${markup}`)
    document.body.append(holder)
    document.defaultView?.print()
  }

  function print(made: PrintedDocument): void {
    if (!bridge.native()) {
      printBrowser(made.html)
      return
    }
    const job = { text: made.text, html: made.html.text, css: FISCAL_PRINT_CSS, printer: { type: 'system' } }
    const { warning } = callApp(bridge, 'print', 'printer.failed', job)
    if (warning) client.toast(String(warning), { error: true })
    else client.toast(t('printer.dialogOpen'))
  }

  const preview = (title: string, made: PrintedDocument) =>
    client.showModal(title, made.html, () => print(made), {
      wide: true,
      submit: x('print.action'),
      name: 'fiscal-preview',
    })

  // ---------- in files ----------

  const ask = (route: string, more: object = {}) => {
    const { storeId, month } = shown() ?? {}
    return client.request('GET', withParams(`${ROOT}/${route}`, { storeId, month, ...more }))
  }

  function save({ filename, body, contentType }: TaxFile): void {
    download(document, filename, body, contentType)
    client.toast(x('export.done'))
  }

  const saveFile = async (route: string) => save((await ask(route)) as TaxFile)

  /** Saved only once all of it is here: half a month would pass for the whole. */
  async function saveJson(): Promise<void> {
    const asked = shown()
    if (!asked) return
    const first = (await ask('transactions', { limit: ROWS_AT_ONCE })) as TransactionsPage
    const rows = [...first.rows]
    for (let { next } = first; next; ) {
      const page = (await ask('transactions', { limit: ROWS_AT_ONCE, after: next })) as TransactionsPage
      rows.push(...page.rows)
      next = page.next
    }
    const { storeId, from, to } = first
    const body = JSON.stringify({ storeId, from, to, total: rows.length, rows }, null, 2)
    save({ filename: `pbjt-${asked.storeId}-${asked.month}.json`, body, contentType: 'application/json' })
  }

  const fileRow = (title: string, action: string, icon: IconName, subtitle: string) =>
    listRow({ title, subtitle, leading: uiIcon(icon), action })

  function exportsPanel(month: string, canPrint: boolean): Markup {
    const help = x('export.help', { month: monthName(month) })
    return taxPanel(
      'exports',
      x('exports'),
      listGroup([
        canPrint && fileRow(x('print.preview'), 'fiscal-preview', 'print', x('print.help')),
        fileRow(x('export.recapCsv'), 'fiscal-export-recap', 'download', help),
        fileRow(x('export.transactionsCsv'), 'fiscal-export-csv', 'download', help),
        fileRow(x('export.transactionsJson'), 'fiscal-export-json', 'download', help),
      ]),
      x('exports.help'),
    )
  }

  function ppnPanel(recap: PpnRecap): Markup {
    const files = listGroup([
      fileRow(x('ppn.preview'), 'fiscal-ppn-preview', 'print', x('print.help')),
      fileRow(x('ppn.csv'), 'fiscal-ppn-csv', 'download', x('export.help', { month: monthName(recap.month) })),
    ])
    return taxPanel('ppn', x('ppn.group'), html`${ppnFigures(recap, money)}${files}`, x('ppn.help'))
  }

  const actions: ActionTable = {
    'fiscal-preview': () => {
      const monthly = shown()?.monthly
      if (monthly) preview(x('print.preview'), printedRecap(monthly))
    },
    'fiscal-ppn-preview': () => {
      const ppn = shown()?.ppn
      if (ppn) preview(x('ppn.preview'), printedPpn(ppn))
    },
    'fiscal-export-csv': () => saveFile('transactions.csv'),
    'fiscal-export-recap': () => saveFile('monthly.csv'),
    'fiscal-ppn-csv': () => saveFile('ppn.csv'),
    'fiscal-export-json': saveJson,
  }
  return { exportsPanel, ppnPanel, actions }
}
