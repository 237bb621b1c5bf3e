/*
 * Builds what goes with a reprinted receipt: the banner above a copy, the copy as plain text, and
 * the lists of payment corrections and copies for one sale. Banner and text run inside
 * `withPresentation`, so they take their words and dates from the presentation that is passed in.
 * The lists use the client's own `t` and `formatDate` instead. Nothing here changes the state:
 * number, actor and time come from the `CopyMark` or from what the state holds.
 */
import { type CopyMark, documentModel, withoutHiddenApprover } from '../../shared/documents/document.ts'
import { correctionHistory } from '../../shared/documents/marks.ts'
import { withPaymentNames } from '../../shared/documents/payment-names.ts'
import { withShopDetails } from '../../shared/documents/presentation.ts'
import { receiptCopies } from '../../shared/documents/receipt-documents.ts'
import type { Presentation } from '../../shared/documents/rows.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { documentFormat, documentText } from '../../shared/documents/text.ts'
import { approverOf } from '../../shared/reports/people.ts'
import type { State } from '../../shared/state/model.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'
import { staffName } from '../ui/staff-name.ts'
import { withPresentation } from './paper.ts'

/** Copies are marked at the top, so that nobody takes them for a second sale. */

export const copyBanner = (state: State, presentation: Presentation | null, { index, actor, at }: CopyMark): Markup =>
  withPresentation(
    state,
    presentation,
    ({ words: { t: translate, date } }) =>
      html`<div class="receipt-copy" data-receipt-copy="${index}"><b>${translate('documents.copyTitle', { n: index })}</b><br>${translate(
        'documents.copyMeta',
        { name: staffName(state, actor, translate), date: date(at) },
      )}</div>`,
  )

/** The copy as text, in the language of the original. */
export function copyText(state: State, sale: ReceiptRecord, presentation: Presentation | null, copy: CopyMark): string {
  // The paper and the document model both get this state's settings, with the details of the
  // sale's store. `taxState` gets the plain `state` instead.
  const shopState = withShopDetails(state, sale.storeId)
  return withPresentation(shopState, presentation, (paper) => {
    const { settings } = shopState
    const options = { settings, taxState: state, presentation, copy, language: paper.words.language }
    const model = documentModel('receipt', withPaymentNames(paper, sale), options)
    // The approver step works on the finished model, so it has to come before the model is turned
    // into text.
    return documentText(withoutHiddenApprover(model, sale, state), documentFormat(paper))
  })
}

/**
 * Without rows the result is an empty string, so no heading stands above an empty list. `mark` is
 * an attribute, passed as markup.
 */
const section = (title: string, mark: Markup, rows: readonly Markup[]): Markup | '' =>
  rows.length ? html`<section class="stack tight" ${mark}><h3>${title}</h3>${listGroup(rows)}</section>` : ''

/** Lists later corrections of the payments, and printed copies. */
export function copiesSection(state: State, saleId: string): Markup {
  const joinNames = (rows: ReadonlyArray<{ name: string }>) => rows.map(({ name }) => name).join(' + ')
  const corrections = correctionHistory(state, saleId).map(({ from, to, actor, reason, at }) => {
    // The approver is looked up for the time of the correction, and only if its actor is known.
    // Without one, the row has no "approved by" text.
    const approver = actor && approverOf(state, actor, at)
    return listRow({
      title: t('repay.historyRow', { from: joinNames(from), to: joinNames(to), name: staffName(state, actor), reason }),
      subtitle: approver && t('receipt.approvedBy', { name: staffName(state, approver) }),
      trailing: formatDate(at),
    })
  })
  // A document without a `copyIndex` is listed as copy 1.
  const copies = receiptCopies(state, saleId).map(({ copyIndex = 1, actor, at }) =>
    listRow({
      title: t('documents.copyRow', { n: copyIndex, name: staffName(state, actor) }),
      trailing: formatDate(at),
    }),
  )
  return html`${section(t('repay.history'), html`data-receipt-corrections="${corrections.length}"`, corrections)}${section(
    t('documents.copies'),
    html`data-receipt-copies="${copies.length}"`,
    copies,
  )}`
}
