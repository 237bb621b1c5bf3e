/*
 * Builds the report of one shift and puts it to three uses: a modal, a print job and a shared
 * text. Each use calls zReport, which reads the client's state anew and returns one document
 * holding the forms they need. Printing and sharing first await ensureShift, because zReport
 * itself loads no receipts. The modal's two buttons carry the shift id back to the action table,
 * which starts printing or sharing from there.
 */
import type { Shift } from '../../shared/cash/rows.ts'
import { findById } from '../../shared/core/validate.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { PrintJob, PrintRoute } from '../documents/printing.ts'
import { receiptWords } from '../documents/receipt-words.ts'
import type { ShareText } from '../documents/share-text.ts'
import { t } from '../i18n.ts'
import type { OpenMoney } from '../payments/open-money.ts'
import { type Content, html } from '../ui/html.ts'
import { ghost, primary } from '../ui/kit.ts'
import { methodName } from '../ui/method-name.ts'
import { reasonLabel } from '../ui/reason-name.ts'
import { staffName } from '../ui/staff-name.ts'
import { refusedInShift } from './refused-notice.ts'
import { differenceLine } from './shift-facts.ts'
import type { ZDocument } from './z-document.ts'

/** The report that closes a shift, on the screen, on paper and in a message. */

type ZClient = Pick<Client, 'state' | 'envelope' | 'money' | 'showModal' | 'now'>

export interface ZSheetDeps {
  /** Reads the receipts of a shift that began before what this device keeps. */
  ensureShift(shiftId: string): Promise<unknown>
  dispatch(job: PrintJob): Promise<PrintRoute>
  shareText: ShareText
  /**
   * Shown beside the paper in the modal only, as is pluginContent. Neither is part of the document
   * that is printed or shared.
   */
  cashOutList(shift: Shift): Content
  openMoney(shiftId: string): readonly OpenMoney[]
  /** Sections that other subjects add. */
  pluginContent(shift: Shift): Content
}

/**
 * The report is 32 columns wide when the paperWidth setting is 58, and 48 for any other value,
 * also when none is set.
 */
const NARROW_COLUMNS = 32
const WIDE_COLUMNS = 48

export function createZSheet(client: ZClient, deps: ZSheetDeps) {
  /**
   * Builds the report from the current state. Its code is loaded when a report is first opened, since selling doesn't
   * need it. @public
   */
  async function zReport(shiftId: string): Promise<ZDocument> {
    const [{ shiftReport }, { zReportDocument }] = await Promise.all([
      import('../../shared/reports/shift.ts'),
      import('./z-document.ts'),
    ])
    // Read after the imports have loaded, so changes made during that wait are included. The name
    // lookups below keep using this same state.
    const { state } = client
    const { settings } = state
    const words = receiptWords(settings)
    // Refusals of sales come as a nested object. They are lifted out here so that the document
    // gets one flat object, in which the other refusals win if a key occurs twice.
    const { sales, ...otherRefusals } = refusedInShift(client, shiftId, deps.openMoney(shiftId))
    return zReportDocument(
      shiftReport(state, shiftId),
      { ...sales, ...otherRefusals },
      {
        tr: words.t,
        money: words.money,
        number: words.number,
        date: words.date,
        // Names are looked up with the words of the receipt settings, not with the screen's t, so
        // they match the rest of the report.
        staffName: (id) => staffName(state, id, words.t),
        storeName: (id) => nameOfStore(state, id),
        methodName: (row) => methodName(state, row, words.t),
        reasonName: (id, text) => reasonLabel(state, id, text, words.t),
        ...(settings.businessName && { businessName: settings.businessName }),
        width: settings.paperWidth === 58 ? NARROW_COLUMNS : WIDE_COLUMNS,
        printedAt: client.now(),
      },
    )
  }

  async function showZReport(shiftId: string): Promise<void> {
    const report = await zReport(shiftId)
    const { state } = client
    // The cast means that the shift must already be in state.shifts: unlike printing and sharing,
    // this method doesn't call ensureShift.
    const shift = findById(state.shifts, shiftId) as Shift
    // Compared with undefined because a difference of 0 still gets its line. Only a shift without
    // a recorded difference has none.
    const body = html`<div class="z-sheet"><div class="receipt-paper">${report.html}</div><div class="z-side">${shift.difference !== undefined && differenceLine(shift.difference, client.money)}${deps.cashOutList(shift)}${deps.pluginContent(shift)}</div></div>
      <div class="sheet-foot">${ghost(t('receipt.share'), 'share-zreport', { id: shiftId, icon: 'share' })}${primary(t('common.print'), 'print-zreport', shiftId, { icon: 'print' })}</div>`
    client.showModal(t('zreport.modalTitle'), body, null, {
      footer: false,
      wide: true,
      name: 'zreport',
      autofocus: '.modal-head button',
    })
  }

  /** @public */
  async function printZReport(shiftId: string): Promise<void> {
    await deps.ensureShift(shiftId)
    // The markup is renamed since html is the template tag in this module. The print job takes its
    // plain string, not the Markup object.
    const { text, html: markup, css } = await zReport(shiftId)
    const payload = { text, html: markup.text, css }
    await deps.dispatch({ kind: 'zreport', id: shiftId, label: t('hw.kind.zreport'), payload })
  }

  /** @public */
  async function shareZReport(shiftId: string): Promise<void> {
    await deps.ensureShift(shiftId)
    const { share } = await zReport(shiftId)
    // The title belongs to the shared text and uses the receipt's words. The notice and the
    // heading are for the person at the screen and use the screen's t.
    await deps.shareText({
      title: receiptWords(client.state.settings).t('zreport.title'),
      text: share,
      copied: t('zreport.copied'),
      heading: t('zreport.modalTitle'),
    })
  }

  const actions: ActionTable = {
    'print-zreport': ({ dataset }) => printZReport(dataset.id ?? ''),
    'share-zreport': ({ dataset }) => shareZReport(dataset.id ?? ''),
  }

  return { zReport, showZReport, printZReport, shareZReport, actions }
}
