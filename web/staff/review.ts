/*
 * Draws the sheets in which managers inspect staff documents and transfers, and sends their
 * decisions as commands. A button's action leads through its id to a detail sheet; from there, or
 * directly from a quick action, a dialog collects the note and any choice that is needed. Every
 * opening looks the row up in client.state again and refuses an unknown id by throwing. Nothing
 * here changes stock itself: the dialog waits for the command, and only then closes and reports
 * success.
 */
import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { type CountDocument, countComparison, countUncounted, lineCounts } from '../../shared/staff/count-review.ts'
import { isShopManager } from '../../shared/staff/open-work.ts'
import { findOrderedDelivery } from '../../shared/staff/order-receipt.ts'
import type { DeliveryProblem, StaffDocument, StaffTransfer, TransferVariance } from '../../shared/staff/rows.ts'
import { costOf, stockValue } from '../../shared/stock/average-cost.ts'
import { sizesToCount } from '../../shared/stock/counts.ts'
import { findCountAfter } from '../../shared/stock/last-count.ts'
import { pooledAt } from '../../shared/stock/ledger.ts'
import { referenceOrShortId } from '../../shared/stock/purchase-orders.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { formatDate, formatNumber, signedMoney, t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formChoice, formText } from '../ui/forms.ts'
import { type Content, classes, factLine, html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, statusLine } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import { staffButton } from './markup.ts'
import { keyOf } from './sheet-lines.ts'
import { typeName } from './type-words.ts'
import { documentName, documentStatus, lineLabel, statusName } from './words.ts'

/** Shows documents and transfers to managers, who decide on them before the stock changes. */

type ReviewClient = Pick<Client, 'state' | 'can' | 'command' | 'money' | 'mediaSrc' | OpensSheets>

/**
 * Borrows the sign handling of signedMoney but formats the amount as a plain number.
 */
const formatSigned = (value: number) => signedMoney(value, (amount) => formatNumber(amount))
/**
 * Returns never, so it can stand after ?? and leave the found row with a type that excludes
 * undefined.
 */
const refuse = (key: Parameters<typeof t>[0]): never => {
  throw new Error(t(key))
}
/**
 * A status that isn't listed here gets no tone.
 */
const STATUS_TONES: Readonly<Record<string, 'warn' | 'error' | 'off'>> = {
  submitted: 'warn',
  requested: 'warn',
  rejected: 'error',
  cancelled: 'off',
}

export function createReview(client: ReviewClient, { actorId }: { actorId(): string }) {
  const { money } = client
  const isManager = () => isShopManager(client.state, actorId())
  const requireDocument = (id: string): StaffDocument =>
    findById(client.state.staffDocuments, id) ?? refuse('staff.reportNotFound')
  function statusOf(document: StaffDocument): Markup {
    const status = documentStatus(client.state, document)
    return statusLine(statusName(status), STATUS_TONES[status])
  }

  // ---------- a count against the stock ----------

  const counterLabel = ({ author, data }: CountDocument) => [author.name, data.area].filter(Boolean).join(' · ')

  /** Counts of the same goods by colleagues in this session, and whether each is added or was replaced. */
  function colleagueCounts(document: CountDocument, line: CountDocument['lines'][number]): Markup[] {
    // The result can include this document's own count, which is filtered out by identity. The
    // document must therefore be the object held in the state, not a copy of it.
    return lineCounts(client.state, document, line)
      .filter(({ source }) => source !== document)
      .map(({ source, quantity, isIncluded }) => {
        const params = { n: formatNumber(quantity), who: counterLabel(source) }
        return html`<small>${t(isIncluded ? 'staff.review.elsewhere' : 'staff.review.replaced', params)}</small>`
      })
  }

  function countReview(document: CountDocument): Markup {
    // Rows look up their label by key among the counted lines first; a row without a matching line
    // gets its label from lineLabel.
    const labels = new Map(document.lines.map((line) => [keyOf(line), lineLabel(client.state, line)]))
    // Rows end up sorted by the size of the difference whatever its sign, so -5 comes before 3,
    // and equal sizes are ordered by label.
    const rows = countComparison(client.state, document)
      .map((row) => {
        const item = findById(client.state.items, row.itemId)
        // Without a known item there is no cost. The value is then null, which shows as a dash and
        // adds nothing to the total.
        const cost = item && costOf(client.state, item, document.storeId, row.variantId).unitCost
        // A row whose variantId is null stands for the whole item, so it gathers the colleagues'
        // counts for all counted sizes of that item.
        const isOfRow = ({ itemId, variantId }: (typeof document.lines)[number]) =>
          itemId === row.itemId && (row.variantId === null || variantId === row.variantId)
        // Expected is the stock at the time of the count, found by taking later movements back
        // out. If 12 are expected now and 2 were sold since, the movement is -2 and the row shows
        // 12 - (-2) = 14.
        return {
          ...row,
          colleagueCounts: document.lines.filter(isOfRow).flatMap((line) => colleagueCounts(document, line)),
          expected: roundQuantity(row.expectedAtReview - row.movementsAfterCount),
          value: cost === undefined ? null : stockValue(row.difference, cost),
          label: labels.get(keyOf(row)) ?? lineLabel(client.state, row),
        }
      })
      .sort((a, b) => Math.abs(b.difference) - Math.abs(a.difference) || a.label.localeCompare(b.label))
    const differing = rows.filter(({ difference }) => difference !== 0)
    // Looks at the quantity that would be applied, not the one that was counted, and only in shops
    // that don't allow negative stock. The result is a warning; it doesn't remove the approval
    // button.
    const negative = client.state.settings.allowNegativeStock ? [] : rows.filter((row) => row.appliedQuantity < 0)
    const names = negative.map(({ label }) => label).join(', ')
    const total = (getValue: (row: (typeof rows)[number]) => number) =>
      rows.reduce((sum, row) => sum + getValue(row), 0)
    // Differences are added with their signs, so +3 and -3 give 0 although two lines differ; the
    // header therefore states the number of differing lines too. Rounding the sum removes the
    // binary remainder of decimals such as 0.1 + 0.2.
    const units = formatSigned(roundQuantity(total((row) => row.difference)))
    const value = signedMoney(
      total((row) => row.value ?? 0),
      money,
    )
    // The order matters: lineRow takes the labels of its cells from positions 1 and 2, and the
    // header aligns everything after position 0 as an amount.
    const columns = [
      'common.item',
      'staff.review.expected',
      'staff.review.counted',
      'staff.review.difference',
      'staff.review.atCost',
    ] as const
    const lineRow = (row: (typeof rows)[number]) => {
      const isUnchanged = row.difference === 0
      // False when nothing moved after the count, which leaves out the small explanation under the
      // label.
      const movedSince = row.movementsAfterCount !== 0 && {
        applied: formatNumber(row.appliedQuantity),
        current: formatNumber(row.expectedAtReview),
        moves: formatSigned(row.movementsAfterCount),
      }
      return html`<tr class="${!isUnchanged && 'is-off'}"><td data-cell="title">${row.label}${movedSince && html`<small>${t('staff.review.after', movedSince)}</small>`}${row.colleagueCounts}</td>
        <td class="amount" data-cell="meta" data-label="${t(columns[1])}">${formatNumber(row.expected)}</td><td class="amount" data-cell="meta" data-label="${t(columns[2])}">${formatNumber(row.counted)}</td>
        <td class="${classes('amount difference', isUnchanged && 'nil')}" data-cell="amount">${formatSigned(row.difference)}</td>
        <td class="${classes('amount', isUnchanged && 'nil')}" data-cell="meta">${isUnchanged || row.value === null ? '—' : signedMoney(row.value, money)}</td></tr>`
    }
    return html`<div class="count-review stack loose">
      <header class="review-total">${statusOf(document)}<span>${counterLabel(document)}</span><b class="amount">${factLine(t('staff.review.total', { units, value }))}</b><span>${t('staff.review.linesOff', { count: differing.length, total: rows.length })}</span></header>
      ${negative.length > 0 && notice(t('staff.review.belowZero', { names }), 'warn')}
      <div class="table-wrap as-cards dense"><table aria-label="${t('staff.doc.inventory_count')}"><thead><tr>${columns.map((key, index) => html`<th class="${index > 0 && 'amount'}">${t(key)}</th>`)}</tr></thead><tbody>${rows.map(lineRow)}</tbody></table></div>
      <p class="muted">${t('staff.review.hint')}</p></div>`
  }

  // ---------- a document ----------

  const photoStrip = (list: readonly string[], alt: 'staff.photoAlt' | 'staff.issuePhotoAlt') =>
    list.length > 0 &&
    html`<div class="proof-strip wrap">${list.map((photo, index) => html`<a class="proof" href="${client.mediaSrc(photo)}" target="_blank" rel="noopener"><img src="${client.mediaSrc(photo)}" alt="${t(alt, { n: index + 1 })}" loading="lazy"></a>`)}</div>`

  function problemCard({ type, quantity, note, photos: problemPhotos }: DeliveryProblem): Markup {
    // The quantity is formatted before the filter, so a 0 survives as text, while a missing
    // quantity or an empty note drops out.
    const details = [quantity !== undefined && formatNumber(quantity), note].filter(Boolean).map((text) => ` · ${text}`)
    return html`<div class="issue stack"><p><b>${typeName({ code: type })}</b>${details}</p>${photoStrip(problemPhotos, 'staff.issuePhotoAlt')}</div>`
  }

  /** True if a later count already includes some of these goods: approving those won't change the stock. */
  function isCountedSince(document: StaffDocument): boolean {
    // Once a document is decided the warning has no use, and a count is compared with the stock in
    // its own table.
    if (document.status !== 'submitted' || document.type === 'inventory_count') return false
    const { storeId, submittedAt } = document
    return document.lines.some(({ itemId, variantId }) => {
      const item = findById(client.state.items, itemId)
      // Where the item's stock is pooled in this store, the slot is the whole item, so the size is
      // dropped before searching for a later count. One such line is enough for the warning.
      const slot = { itemId, storeId, variantId: item && pooledAt(item, storeId) ? null : variantId }
      return findCountAfter(client.state, slot, submittedAt) !== undefined
    })
  }

  /** Names the receipts of the same order since this delivery was announced: they may be the same goods. */
  function laterReceiptNames(document: StaffDocument): string {
    const ordered =
      document.type === 'reception' && document.status === 'submitted' && findOrderedDelivery(client.state, document)
    if (!ordered) return ''
    return client.state.documents
      .flatMap((row) => {
        if (row.type !== 'purchase_receipt' || row.purchaseId !== ordered.order.id) return []
        const { receivedAt } = row
        // The comparison is strict, so a receipt with exactly the delivery's creation time isn't
        // named. Receipts without a received time are skipped.
        return receivedAt && receivedAt > ordered.delivery.createdAt
          ? `${referenceOrShortId(row)} (${formatDate(receivedAt)})`
          : []
      })
      .join(', ')
  }

  function warnings(document: StaffDocument): Content {
    const receipts = laterReceiptNames(document)
    // These notices only inform. They appear both in the detail sheet and in the approval dialog,
    // and neither one stops the decision.
    return [
      isCountedSince(document) && notice(t('staff.review.countedSince')),
      receipts && notice(t('staff.review.receivedSince', { papers: receipts }), 'warn'),
    ]
  }

  function operationSummary(document: StaffDocument): Content {
    if (document.type !== 'stock_op') return false
    const { opType, opLabel, reason } = document.data
    return html`<p><b>${typeName({ code: opType, label: opLabel })}</b>${reason && ` · ${reason}`}</p>`
  }

  /** Shows a document. A manager can decide on it there while it waits for that. */
  function detailDocument(id: string): void {
    const document = requireDocument(id)
    // Staff may open their own documents; opening someone else's takes the manager role.
    if (document.actor !== actorId() && !isManager()) refuse('staff.reportOtherMember')
    // All three conditions are needed: being a manager without the review right shows the document
    // but no buttons.
    const canDecide = isManager() && client.can('stock.review') && document.status === 'submitted'
    // The comparison replaces the status line and the plain list of lines. After the decision, the
    // same count is shown as a simple list again.
    const showsComparison = canDecide && document.type === 'inventory_count'
    const rows = document.lines.map((line) =>
      listRow({
        title: lineLabel(client.state, line),
        trailing: html`<b class="amount">${formatNumber(line.quantity)}</b>`,
      }),
    )
    // Not every type of document has anomalies in its data, so the key is tested before it is
    // read.
    const problems = 'anomalies' in document.data ? document.data.anomalies : []
    const labels =
      document.type === 'reception' &&
      document.lines.length > 0 &&
      ghost(t('labels.printReceived'), 'labels-staff-document', { id, icon: 'barcode' })
    const body = html`<div class="paper-detail stack loose">${[
      showsComparison ? countReview(document) : [statusOf(document), operationSummary(document)],
      warnings(document),
      !showsComparison && rows.length > 0 && listGroup(rows),
      document.note && html`<p>${document.note}</p>`,
      photoStrip(document.photos, 'staff.photoAlt'),
      problems.map(problemCard),
      document.review?.note && notice(document.review.note),
      labels,
    ]}</div>`
    // The buttons carry the id to openReviewDialog, so a click here doesn't decide anything yet.
    const decisionButtons = html`<div class="decide">${staffButton('ghost danger', t('staff.reject'), 'review-reject', { id })}${staffButton('primary', t('staff.applyReview'), 'review-apply', { id })}</div>`
    client.showModal(documentName(document.type), html`${body}${canDecide && decisionButtons}`, null, {
      name: 'staff-document',
      wide: true,
      footer: false,
    })
  }

  // ---------- the decision ----------

  function uncountedFields(document: StaffDocument): Content {
    const sessionId = document.type === 'inventory_count' ? document.data.sessionId : null
    const session = findById(client.state.staffSessions, sessionId)
    // Only a count from a full session has to settle the goods that nobody counted. Other
    // documents return null, which also switches off the check in decide.
    if (session?.mode !== 'full') return null
    const rows = countUncounted(client.state, session).map((line) =>
      listRow({
        title: lineLabel(client.state, line),
        subtitle: formatNumber(line.expected),
        trailing: money(line.value),
      }),
    )
    // The empty first option makes the manager choose: decide refuses to go on until zero or keep
    // is selected.
    const options = [
      { id: '', name: t('stockcard.decision.choose') },
      { id: 'zero', name: t('stockcard.decision.zero') },
      { id: 'keep', name: t('stockcard.decision.keep') },
    ]
    return [
      fieldGroup(t('stockcard.uncounted'), listGroup(rows), { className: 'uncounted' }),
      field('uncounted', t('stockcard.decision'), '', 'select', { options, full: true }),
    ]
  }

  function openReviewDialog(id: string, decision: 'apply' | 'reject'): void {
    const document = requireDocument(id)
    const isApproval = decision === 'apply'
    // This one value both shows the fields and makes the choice compulsory. It is false for a
    // rejection and null where nothing has to be settled.
    const uncounted = isApproval && uncountedFields(document)
    const body = [
      isApproval && [html`<p>${t('staff.reviewApplyNotice')}</p>`, warnings(document)],
      uncounted,
      field('note', t(isApproval ? 'staff.comment' : 'staff.rejectReason'), '', 'textarea', { full: true }),
    ]
    async function decide(form: HTMLFormElement): Promise<void> {
      const note = formText(form, 'note')
      const choice = formChoice(form, 'uncounted', ['zero', 'keep'])
      // A rejection must give its reason, while a comment on an approval is optional. Both checks
      // throw before the command is sent, so the dialog stays open with what was typed.
      if (!isApproval && !note) refuse('staff.err.explainReject')
      if (uncounted && !choice) refuse('error.COUNT_UNCOUNTED_DECISION')
      // Keys without a value are left out instead of being sent empty. Approving with zero and no
      // note sends id, decision "apply" and uncounted "zero".
      const data = { id, decision, ...(uncounted && choice && { uncounted: choice }), ...(note && { note }) }
      // If the command fails, the lines below don't run, so the dialog stays open and no success
      // message appears.
      await client.command('staff.document.review', data)
      client.closeModal()
      client.render()
      // Worked out after the command has finished, from the state at that moment. If sizes remain
      // to be counted, their names replace the usual success message.
      const uncountedSizes =
        isApproval && document.type === 'inventory_count' ? sizesToCount(client.state, document) : []
      const successText = t('staff.toast.decision')
      client.toast(uncountedSizes.length ? t('doc.countOthers', { names: uncountedSizes.join(', ') }) : successText)
    }
    client.showModal(t(isApproval ? 'staff.reviewApplyTitle' : 'staff.reviewRejectTitle'), html`${body}`, decide, {
      kind: 'dialog',
      name: 'staff-review',
      danger: !isApproval,
      submit: t(isApproval ? 'staff.applyReview' : 'staff.reject'),
    })
  }

  // ---------- transfers ----------

  const requireTransfer = (id: string): StaffTransfer =>
    findById(client.state.staffTransfers, id) ?? refuse('staff.transferNotFound')

  // Apart from the item and its size, everything is optional, because a transfer that is still
  // under way lacks the later quantities.
  type TransferRow = Pick<TransferVariance, 'itemId' | 'variantId'> & Partial<TransferVariance>

  function transferRows({
    variance,
    requestedLines,
    approvedLines,
    shippedLines,
  }: StaffTransfer): readonly TransferRow[] {
    // Recorded variances win. Otherwise the rows are built from the requested lines, so they carry
    // no received quantity or difference.
    if (variance.length) return variance
    return requestedLines.map((line) => {
      const quantityIn = (lines: StaffTransfer['approvedLines']) =>
        lines.find((otherLine) => keyOf(otherLine) === keyOf(line))?.quantity
      // Undefined means that the step has no such line, which is not the same as 0. With 5
      // requested, 4 approved and nothing shipped yet, the table shows 5, 4 and a dash; an
      // approved 0 would show as 0.
      const [approved, shipped] = [quantityIn(approvedLines), quantityIn(shippedLines)]
      return {
        ...line,
        requested: line.quantity,
        ...(approved !== undefined && { approved }),
        ...(shipped !== undefined && { shipped }),
      }
    })
  }

  /** Shows the quantities that were requested, approved, shipped and received. */
  function detailTransfer(id: string): void {
    // Checked before the lookup, so other staff get the same refusal whether or not the transfer
    // exists.
    if (!isManager()) refuse('staff.managerOnly')
    const transfer = requireTransfer(id)
    // Each key is a field of TransferRow. Headings and cells both follow this list, so a new
    // column needs just one entry here.
    const columns = [
      ['requested', t('staff.col.requested')],
      ['approved', t('staff.col.approved')],
      ['shipped', t('staff.col.shipped')],
      ['received', t('common.received')],
    ] as const
    const row = (line: TransferRow) => {
      const cells = columns.map(([key, label]) => {
        const value = line[key]
        return html`<td class="amount" data-cell="meta" data-label="${label}">${value === undefined ? '—' : formatNumber(value)}</td>`
      })
      const { difference } = line
      // An unknown difference shows a dash, 0 an untinted tag, and anything else a red tag on a
      // marked row.
      const differs = difference !== undefined && difference !== 0
      return html`<tr class="${differs && 'is-off'}"><td data-cell="title">${lineLabel(client.state, line)}</td>${cells}<td class="amount" data-cell="amount">${difference === undefined ? '—' : tag(formatSigned(difference), differs ? 'red' : undefined)}</td></tr>`
    }
    const headings = [t('common.item'), ...columns.map(([, label]) => label), t('staff.col.difference')]
    // A discrepancy takes the place of the usual status line.
    const status = transfer.discrepancy
      ? notice(t('staff.transferDiscrepancy'), 'error')
      : statusLine(statusName(transfer.status))
    const body = html`<div class="count-review stack loose">${status}<div class="table-wrap as-cards dense"><table aria-label="${t('staff.transferTracking')}"><thead><tr>${headings.map((head, index) => html`<th class="${index > 0 && 'amount'}">${head}</th>`)}</tr></thead><tbody>${transferRows(transfer).map(row)}</tbody></table></div></div>`
    client.showModal(t('staff.transferTracking'), body, null, { name: 'staff-transfer', wide: true, footer: false })
  }

  function showCancelForm(id: string): void {
    // Called for its refusal alone: an unknown id throws here, before a form is opened for it.
    requireTransfer(id)
    async function cancel(form: HTMLFormElement): Promise<void> {
      const note = formText(form, 'note')
      // The reason is optional and is left out of the command when blank. The sheet is finished
      // only after the command succeeds.
      await client.command('staff.transfer.cancel', { id, ...(note && { note }) })
      finishSheet(client, t('staff.toast.transferCancelled'))
    }
    const body = html`<p>${t('staff.cancelTransferNotice')}</p>${field('note', t('common.reason'), '', 'textarea', { full: true })}`
    client.showModal(t('staff.cancelTransferTitle'), body, cancel, {
      kind: 'dialog',
      danger: true,
      submit: t('staff.cancelTransfer'),
      cancel: t('common.close'),
    })
  }

  // Adapts a function that takes an id to the button that action handlers receive, reading the id
  // at the time of the click.
  const withId = (run: (id: string) => void) => (button: HTMLElement) => run(button.dataset.id ?? '')
  // The quick actions open the same dialogs as the review buttons, so skipping the detail sheet
  // doesn't skip the warnings or the required answers.
  return {
    actions: {
      document: withId(detailDocument),
      'review-open': withId(detailDocument),
      'review-apply': withId((id) => openReviewDialog(id, 'apply')),
      'quick-apply': withId((id) => openReviewDialog(id, 'apply')),
      'review-reject': withId((id) => openReviewDialog(id, 'reject')),
      'quick-reject': withId((id) => openReviewDialog(id, 'reject')),
      'transfer-detail': withId(detailTransfer),
      'transfer-cancel': withId(showCancelForm),
    },
  }
}
