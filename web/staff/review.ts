import { findById, roundQuantity } from '../../shared/core/validate.ts'
import { type CountDocument, countComparison, countsOf, countUncounted } from '../../shared/staff/count-review.ts'
import { orderedDelivery } from '../../shared/staff/order-receipt.ts'
import type { DeliveryProblem, StaffDocument, StaffTransfer, TransferVariance } from '../../shared/staff/rows.ts'
import { managesPapers } from '../../shared/staff/waiting.ts'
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
import { documentName, lineLabel, statusName } from './words.ts'

/** What a manager reads before the stock follows, and what they decide. */

type ReviewClient = Pick<Client, 'state' | 'command' | 'money' | 'mediaSrc' | OpensSheets>

const signed = (value: number) => signedMoney(value, (amount) => formatNumber(amount))
const refuse = (key: Parameters<typeof t>[0]): never => {
  throw new Error(t(key))
}
/** A comparison opens with its differences, the largest first. */
const TONES = { submitted: 'warn', applied: 'ok', rejected: 'error' } as const

export function createReview(client: ReviewClient, { actorId }: { actorId(): string }) {
  const { money } = client
  const isManager = () => managesPapers(client.state, actorId())
  const documentOf = (id: string): StaffDocument =>
    findById(client.state.staffDocuments, id) ?? refuse('staff.reportNotFound')
  const state = (document: StaffDocument) => statusLine(statusName(document.status), TONES[document.status])

  // ---------- a count against the stock ----------

  const counter = ({ author, data }: CountDocument) => [author.name, data.area].filter(Boolean).join(' · ')

  /** What colleagues counted of the same goods in this session: counts add up, or one replaces the other. */
  function others(document: CountDocument, line: CountDocument['lines'][number]): Markup[] {
    return countsOf(client.state, document, line)
      .filter(({ by }) => by !== document)
      .map(({ by, quantity, counts }) => {
        const found = { n: formatNumber(quantity), who: counter(by) }
        return html`<small>${t(counts ? 'staff.review.elsewhere' : 'staff.review.replaced', found)}</small>`
      })
  }

  function countReview(document: CountDocument): Markup {
    const labels = new Map(document.lines.map((line) => [keyOf(line), lineLabel(client.state, line)]))
    const rows = countComparison(client.state, document)
      .map((row) => {
        const item = findById(client.state.items, row.itemId)
        const cost = item && costOf(client.state, item, document.storeId, row.variantId).unitCost
        const isOwn = ({ itemId, variantId }: (typeof document.lines)[number]) =>
          itemId === row.itemId && (row.variantId === null || variantId === row.variantId)
        return {
          ...row,
          others: document.lines.filter(isOwn).flatMap((line) => others(document, line)),
          expected: roundQuantity(row.expectedAtReview - row.movementsAfterCount),
          value: cost === undefined ? null : stockValue(row.difference, cost),
          label: labels.get(keyOf(row)) ?? lineLabel(client.state, row),
        }
      })
      .sort((a, b) => Math.abs(b.difference) - Math.abs(a.difference) || a.label.localeCompare(b.label))
    const off = rows.filter(({ difference }) => difference !== 0)
    const short = client.state.settings.allowNegativeStock ? [] : rows.filter((row) => row.appliedQuantity < 0)
    const names = short.map(({ label }) => label).join(', ')
    const total = (read: (row: (typeof rows)[number]) => number) => rows.reduce((sum, row) => sum + read(row), 0)
    const units = signed(roundQuantity(total((row) => row.difference)))
    const value = signedMoney(
      total((row) => row.value ?? 0),
      money,
    )
    const columns = [
      'common.item',
      'staff.review.expected',
      'staff.review.counted',
      'staff.review.difference',
      'staff.review.atCost',
    ] as const
    const line = (row: (typeof rows)[number]) => {
      const same = row.difference === 0
      const after = row.movementsAfterCount !== 0 && {
        applied: formatNumber(row.appliedQuantity),
        current: formatNumber(row.expectedAtReview),
        moves: signed(row.movementsAfterCount),
      }
      return html`<tr class="${!same && 'is-off'}"><td data-cell="title">${row.label}${after && html`<small>${t('staff.review.after', after)}</small>`}${row.others}</td>
        <td class="amount" data-cell="meta" data-label="${t(columns[1])}">${formatNumber(row.expected)}</td><td class="amount" data-cell="meta" data-label="${t(columns[2])}">${formatNumber(row.counted)}</td>
        <td class="${classes('amount difference', same && 'nil')}" data-cell="amount">${signed(row.difference)}</td>
        <td class="${classes('amount', same && 'nil')}" data-cell="meta">${same || row.value === null ? '—' : signedMoney(row.value, money)}</td></tr>`
    }
    return html`<div class="count-review stack loose">
      <header class="review-total">${state(document)}<span>${counter(document)}</span><b class="amount">${factLine(t('staff.review.total', { units, value }))}</b><span>${t('staff.review.linesOff', { count: off.length, total: rows.length })}</span></header>
      ${short.length > 0 && notice(t('staff.review.belowZero', { names }), 'warn')}
      <div class="table-wrap as-cards dense"><table aria-label="${t('staff.doc.inventory_count')}"><thead><tr>${columns.map((key, at) => html`<th class="${at > 0 && 'amount'}">${t(key)}</th>`)}</tr></thead><tbody>${rows.map(line)}</tbody></table></div>
      <p class="muted">${t('staff.review.hint')}</p></div>`
  }

  // ---------- a document ----------

  const photos = (list: readonly string[], alt: 'staff.photoAlt' | 'staff.issuePhotoAlt') =>
    list.length > 0 &&
    html`<div class="proof-strip wrap">${list.map((photo, at) => html`<a class="proof" href="${client.mediaSrc(photo)}" target="_blank" rel="noopener"><img src="${client.mediaSrc(photo)}" alt="${t(alt, { n: at + 1 })}" loading="lazy"></a>`)}</div>`

  function problem({ type, quantity, note, photos: taken }: DeliveryProblem): Markup {
    const more = [quantity !== undefined && formatNumber(quantity), note].filter(Boolean).map((text) => ` · ${text}`)
    return html`<div class="issue stack"><p><b>${typeName({ code: type })}</b>${more}</p>${photos(taken, 'staff.issuePhotoAlt')}</div>`
  }

  /** Where a later count has seen these goods, approving them changes nothing on the shelf. */
  function countedSince(document: StaffDocument): boolean {
    if (document.status !== 'submitted' || document.type === 'inventory_count') return false
    const { storeId, submittedAt } = document
    return document.lines.some(({ itemId, variantId }) => {
      const item = findById(client.state.items, itemId)
      const slot = { itemId, storeId, variantId: item && pooledAt(item, storeId) ? null : variantId }
      return findCountAfter(client.state, slot, submittedAt) !== undefined
    })
  }

  /** What others received of the same order since this delivery was announced: it may be the same van. */
  function receivedSince(document: StaffDocument): string {
    const ordered =
      document.type === 'reception' && document.status === 'submitted' && orderedDelivery(client.state, document)
    if (!ordered) return ''
    return client.state.documents
      .flatMap((row) => {
        if (row.type !== 'purchase_receipt' || row.purchaseId !== ordered.order.id) return []
        const { receivedAt } = row
        return receivedAt && receivedAt > ordered.delivery.createdAt
          ? `${referenceOrShortId(row)} (${formatDate(receivedAt)})`
          : []
      })
      .join(', ')
  }

  function warnings(document: StaffDocument): Content {
    const papers = receivedSince(document)
    return [
      countedSince(document) && notice(t('staff.review.countedSince')),
      papers && notice(t('staff.review.receivedSince', { papers }), 'warn'),
    ]
  }

  function about(document: StaffDocument): Content {
    if (document.type !== 'stock_op') return false
    const { opType, opLabel, reason } = document.data
    return html`<p><b>${typeName({ code: opType, label: opLabel })}</b>${reason && ` · ${reason}`}</p>`
  }

  function detailDocument(id: string): void {
    const document = documentOf(id)
    if (document.actor !== actorId() && !isManager()) refuse('staff.reportOtherMember')
    const decides = isManager() && document.status === 'submitted'
    const compares = decides && document.type === 'inventory_count'
    const rows = document.lines.map((line) =>
      listRow({
        title: lineLabel(client.state, line),
        trailing: html`<b class="amount">${formatNumber(line.quantity)}</b>`,
      }),
    )
    const problems = 'anomalies' in document.data ? document.data.anomalies : []
    const labels =
      document.type === 'reception' &&
      document.lines.length > 0 &&
      ghost(t('labels.printReceived'), 'labels-staff-document', { id, icon: 'barcode' })
    const body = html`<div class="paper-detail stack loose">${[
      compares ? countReview(document) : [state(document), about(document)],
      warnings(document),
      !compares && rows.length > 0 && listGroup(rows),
      document.note && html`<p>${document.note}</p>`,
      photos(document.photos, 'staff.photoAlt'),
      problems.map(problem),
      document.review?.note && notice(document.review.note),
      labels,
    ]}</div>`
    const foot = html`<div class="decide">${staffButton('ghost danger', t('staff.reject'), 'review-reject', { id })}${staffButton('primary', t('staff.applyReview'), 'review-apply', { id })}</div>`
    client.showModal(documentName(document.type), html`${body}${decides && foot}`, null, {
      name: 'staff-document',
      wide: true,
      footer: false,
    })
  }

  // ---------- the decision ----------

  function missing(document: StaffDocument): Content {
    const sessionId = document.type === 'inventory_count' ? document.data.sessionId : null
    const session = findById(client.state.staffSessions, sessionId)
    if (session?.mode !== 'full') return null
    const rows = countUncounted(client.state, session).map((line) =>
      listRow({
        title: lineLabel(client.state, line),
        subtitle: formatNumber(line.expected),
        trailing: money(line.value),
      }),
    )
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

  function review(id: string, decision: 'apply' | 'reject'): void {
    const document = documentOf(id)
    const applies = decision === 'apply'
    const uncounted = applies && missing(document)
    const body = [
      applies && [html`<p>${t('staff.reviewApplyNotice')}</p>`, warnings(document)],
      uncounted,
      field('note', t(applies ? 'staff.comment' : 'staff.rejectReason'), '', 'textarea', { full: true }),
    ]
    async function decide(form: HTMLFormElement): Promise<void> {
      const note = formText(form, 'note')
      const choice = formChoice(form, 'uncounted', ['zero', 'keep'])
      if (!applies && !note) refuse('staff.err.explainReject')
      if (uncounted && !choice) refuse('error.COUNT_UNCOUNTED_DECISION')
      const data = { id, decision, ...(uncounted && choice && { uncounted: choice }), ...(note && { note }) }
      await client.command('staff.document.review', data)
      client.closeModal()
      client.render()
      const missing = applies && document.type === 'inventory_count' ? sizesToCount(client.state, document) : []
      const done = t('staff.toast.decision')
      client.toast(missing.length ? t('doc.countOthers', { names: missing.join(', ') }) : done)
    }
    client.showModal(t(applies ? 'staff.reviewApplyTitle' : 'staff.reviewRejectTitle'), html`${body}`, decide, {
      kind: 'dialog',
      name: 'staff-review',
      danger: !applies,
      submit: t(applies ? 'staff.applyReview' : 'staff.reject'),
    })
  }

  // ---------- transfers ----------

  const transferOf = (id: string): StaffTransfer =>
    findById(client.state.staffTransfers, id) ?? refuse('staff.transferNotFound')

  type Followed = Pick<TransferVariance, 'itemId' | 'variantId'> & Partial<TransferVariance>

  function followed({ variance, requestedLines, approvedLines, shippedLines }: StaffTransfer): readonly Followed[] {
    if (variance.length) return variance
    return requestedLines.map((line) => {
      const quantityIn = (lines: StaffTransfer['approvedLines']) =>
        lines.find((other) => keyOf(other) === keyOf(line))?.quantity
      const [approved, shipped] = [quantityIn(approvedLines), quantityIn(shippedLines)]
      return {
        ...line,
        requested: line.quantity,
        ...(approved !== undefined && { approved }),
        ...(shipped !== undefined && { shipped }),
      }
    })
  }

  function detailTransfer(id: string): void {
    if (!isManager()) refuse('staff.managerOnly')
    const transfer = transferOf(id)
    const columns = [
      ['requested', t('staff.col.requested')],
      ['approved', t('staff.col.approved')],
      ['shipped', t('staff.col.shipped')],
      ['received', t('common.received')],
    ] as const
    const row = (line: Followed) => {
      const cells = columns.map(([key, label]) => {
        const value = line[key]
        return html`<td class="amount" data-cell="meta" data-label="${label}">${value === undefined ? '—' : formatNumber(value)}</td>`
      })
      const { difference } = line
      const differs = difference !== undefined && difference !== 0
      return html`<tr class="${differs && 'is-off'}"><td data-cell="title">${lineLabel(client.state, line)}</td>${cells}<td class="amount" data-cell="amount">${difference === undefined ? '—' : tag(signed(difference), differs ? 'red' : undefined)}</td></tr>`
    }
    const heads = [t('common.item'), ...columns.map(([, label]) => label), t('staff.col.difference')]
    const said = transfer.discrepancy
      ? notice(t('staff.transferDiscrepancy'), 'error')
      : statusLine(statusName(transfer.status))
    const body = html`<div class="count-review stack loose">${said}<div class="table-wrap as-cards dense"><table aria-label="${t('staff.transferTracking')}"><thead><tr>${heads.map((head, at) => html`<th class="${at > 0 && 'amount'}">${head}</th>`)}</tr></thead><tbody>${followed(transfer).map(row)}</tbody></table></div></div>`
    client.showModal(t('staff.transferTracking'), body, null, { name: 'staff-transfer', wide: true, footer: false })
  }

  function cancelTransfer(id: string): void {
    transferOf(id)
    async function cancel(form: HTMLFormElement): Promise<void> {
      const note = formText(form, 'note')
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

  const withId = (run: (id: string) => void) => (button: HTMLElement) => run(button.dataset.id ?? '')
  return {
    actions: {
      document: withId(detailDocument),
      'review-open': withId(detailDocument),
      'review-apply': withId((id) => review(id, 'apply')),
      'quick-apply': withId((id) => review(id, 'apply')),
      'review-reject': withId((id) => review(id, 'reject')),
      'quick-reject': withId((id) => review(id, 'reject')),
      'transfer-detail': withId(detailTransfer),
      'transfer-cancel': withId(cancelTransfer),
    },
  }
}
