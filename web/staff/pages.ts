import { localDay } from '../../shared/core/time.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import { clockStatus, openBreakOf, openEntryOf } from '../../shared/plugins/team/time-entries.ts'
import type { StaffConfig } from '../../shared/staff/config.ts'
import { isCountExcluded } from '../../shared/staff/counts.ts'
import type { CountSession, ExpectedDelivery, StaffDocument, StaffTransfer, Task } from '../../shared/staff/rows.ts'
import {
  destinationOf,
  expectedDeliveries,
  managesPapers,
  offeredSessions,
  personalTasks,
  storeTransfers,
  toApprove,
  transferStep,
} from '../../shared/staff/waiting.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client } from '../client/client.ts'
import { formatDate, type TextKey, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import type { PageKey } from '../shell/page-list.ts'
import { type Content, classes, html, joinFacts, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { type Buttons, dataAttr, ghost, listGroup, listRow, statusLine } from '../ui/kit.ts'
import { empty, notice, tag } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { type StaffButton, staffButton, staffDoes } from './markup.ts'
import { documentIcon, documentName, lineLabel, statusName, taskTitle, withoutPlus } from './words.ts'

/** What waits for whoever opens the staff's pages, and what they reported. */

export const STAFF_PAGES = [
  'staff-stockops',
  'staff-counts',
  'staff-deliveries',
  'staff-transfers',
  'staff-activity',
] as const satisfies readonly PageKey[]
type StaffPage = (typeof STAFF_PAGES)[number]

/** The page opens on the papers that wait for a manager. */
export const REVIEW = 'review'

const DAY = { day: 'numeric', month: 'short' } as const
const WHEN = { day: '2-digit', month: 'short', hour: '2-digit', minute: '2-digit' } as const
const COLOURS: Readonly<Record<string, 'orange' | 'red'>> = {
  submitted: 'orange',
  requested: 'orange',
  rejected: 'red',
}

type HubText = TextKey extends infer Key ? (Key extends `staff.hub.${infer Name}` ? Name : never) : never

type PagesClient = Pick<Client, 'state' | 'page' | 'envelope' | 'can' | 'canView' | 'now'>

export function createStaffPages(client: PagesClient, { actorId }: { actorId(): string }) {
  const storeId = () => client.page.activeStore
  const isManager = () => managesPapers(client.state, actorId())
  const isOn = (flag: keyof StaffConfig) => client.state.staffConfig?.[flag] !== false
  /** Goods that were moved or counted already need nobody's approval where a manager writes them down. */
  const writesStock = () => isManager() && client.can('stock.write')
  const reviews = () => isManager() && client.page.tab === REVIEW

  // ---------- rows ----------

  const section = (title: string, rows: readonly Markup[], className = '') =>
    rows.length > 0 && html`<section class="${className}"><h2>${title}</h2>${listGroup(rows)}</section>`

  function sessionRow(session: CountSession): Markup {
    const excluded = isCountExcluded(session, actorId())
    const kind = t(session.recount ? 'staff.recountIndependent' : 'staff.countSession')
    return listRow({
      leading: uiIcon('count'),
      title: session.title,
      subtitle: [[kind, session.note].filter(Boolean).join(' · '), excluded && t('staff.recountOtherPerson')],
      tap: staffDoes('count', session.id),
      go: t(excluded ? 'staff.reservedOther' : 'staff.start'),
      attrs: { disabled: excluded },
    })
  }

  function deliveryRow({ id, reference, supplierName, supplierId, lines }: ExpectedDelivery): Markup {
    const goods = lines.map((line) => lineLabel(client.state, line)).join(', ')
    return listRow({
      leading: uiIcon('delivery'),
      title: reference || t('staff.expectedDelivery'),
      subtitle: [supplierName || findById(client.state.suppliers, supplierId)?.name || '—', goods],
      tap: staffDoes('delivery', id),
      go: t('staff.start'),
    })
  }

  function taskRow(task: Task): Markup {
    const due = task.dueDate || task.dueAt
    const isLate = due && localDay(Date.parse(due)) <= localDay(Date.parse(client.now()))
    const text =
      due && html`<span class="${isLate && 'is-due'}">${t('staff.due', { date: formatDate(due, DAY) })}</span>`
    return listRow({
      leading: uiIcon('task'),
      title: taskTitle(task),
      subtitle: [task.description, text],
      tap: staffDoes('task', task.id),
      go: t('staff.start'),
    })
  }

  function facts({ createdAt, author, lines, photos, type }: StaffDocument, withAuthor: boolean): string {
    return joinFacts([
      formatDate(createdAt, WHEN),
      withAuthor && author?.name,
      type !== 'task_done' && t('staff.declaredItems', { count: lines?.length ?? 0 }),
      photos?.length && t('staff.photos', { count: photos.length }),
    ])
  }

  const documentRow = (document: StaffDocument): Markup =>
    listRow({
      leading: uiIcon(documentIcon(document.type)),
      title: documentName(document.type),
      subtitle: [facts(document, document.actor !== actorId())],
      trailing: tag(statusName(document.status), COLOURS[document.status]),
      tap: staffDoes('document', document.id),
    })

  // ---------- lists ----------

  const own = (type?: StaffDocument['type']) =>
    client.state.staffDocuments
      .filter((row) => row.storeId === storeId() && row.actor === actorId() && (!type || row.type === type))
      .reverse()

  function reports(icon: IconName, type?: StaffDocument['type']): Markup {
    const rows = own(type).map(documentRow)
    const list = rows.length
      ? listGroup(rows)
      : html`<div class="panel">${empty(t('staff.noReports'), '', { icon })}</div>`
    return html`<section class="staff-papers"><h2>${t('staff.myReports')}</h2>${list}${listEnd(client.state, 'staffDocuments')}</section>`
  }

  /** What several do at a time waits with a decision on each card. */
  function reviewQueue(): Content {
    const { reports, transfers } = toApprove(client.state, storeId())
    const card = (document: StaffDocument) => {
      const { id, type } = document
      const next =
        type === 'inventory_count'
          ? staffButton('primary', t('staff.review.check'), 'review-open', { id })
          : staffButton('primary', t('staff.applyReview'), 'quick-apply', { id })
      const face = listRow({
        leading: uiIcon(documentIcon(type)),
        title: documentName(type),
        subtitle: [facts(document, true)],
        tap: staffDoes('document', id),
      })
      return html`<article class="panel review-card">${face}<div class="decide">${staffButton('ghost danger', t('staff.reject'), 'quick-reject', { id })}${next}</div></article>`
    }
    const queue = (title: string, cards: readonly Markup[]) =>
      html`<section><h2>${title}</h2><div class="review-cards">${cards}</div></section>`
    if (!reports.length && !transfers.length) {
      return html`<div class="panel">${empty(t('staff.noReports'), '', { icon: 'task' })}</div>`
    }
    return [
      transfers.length > 0 && queue(t('nav.staff-transfers'), transfers.reverse().map(transferCard)),
      reports.length > 0 && queue(t('staff.reportsToReview'), reports.reverse().map(card)),
    ]
  }

  // ---------- the hub ----------

  /** One large figure where something waits; the others stay quiet. */
  function door(page: StaffPage, icon: IconName, flag: keyof StaffConfig, text: string, waiting = 0): Markup | false {
    if (!isOn(flag) || !client.canView(page)) return false
    return html`<button type="button" class="${classes('door', waiting > 0 && 'is-waiting')}" ${dataAttr('navigate', page)}>${uiIcon(icon)}${waiting > 0 && html`<b class="door-count amount">${waiting}</b>`}<span class="list-title">${t(`nav.${page}`)}</span><span class="list-subtitle">${text}</span></button>`
  }

  function clockRow(): Markup | false {
    if (!client.canView('timeclock')) return false
    const entry = openEntryOf(client.state, actorId())
    const pause = openBreakOf(entry)
    const time = formatDate(pause?.start ?? entry?.clockIn, { hour: '2-digit', minute: '2-digit' })
    const text = t(`timeclock.status.${clockStatus(client.state, actorId())}`, { time })
    return listRow({
      title: t('nav.timeclock'),
      leading: uiIcon('timeclock'),
      trailing: statusLine(text, entry && !pause ? 'ok' : 'warn'),
      action: 'navigate',
      id: 'timeclock',
      className: 'door-clock',
    })
  }

  function hub(): Markup {
    const { state } = client
    const sessions = offeredSessions(state, actorId(), storeId(), client.now()).length
    const due = expectedDeliveries(state, storeId()).length
    const moves = storeTransfers(state, storeId()).filter((one) => transferStep(one, storeId(), isManager())).length
    const say = (count: number, some: HubText, none: HubText) => t(`staff.hub.${count ? some : none}`, { count })
    const doors = [
      door('staff-counts', 'count', 'inventoryEnabled', say(sessions, 'sessions', 'countsNone'), sessions),
      door('staff-deliveries', 'delivery', 'receptionEnabled', say(due, 'deliveries', 'deliveriesNone'), due),
      door('staff-transfers', 'transfer', 'transfersEnabled', say(moves, 'transfers', 'transfersNone'), moves),
      door('staff-stockops', 'stockop', 'stockOpsEnabled', t('staff.hub.stockops')),
    ]
    const clock = clockRow()
    return html`<section class="hub"><h2>${t('staff.hub.title')}</h2><div class="doors">${doors}</div>${clock && listGroup(clock)}</section>`
  }

  // ---------- pages ----------

  function space(): Markup {
    const drafts = Object.keys(client.envelope?.staffDrafts ?? {}).filter((key) =>
      key.startsWith(`${actorId()}:${storeId()}:`),
    ).length
    const store = nameOfStore(client.state, storeId())
    const said = [t('staff.yourSpace', { store }), drafts > 0 && t('staff.draftsKept', { count: drafts })]
    return html`<p class="muted staff-space">${said.filter(Boolean).join(' · ')}</p>`
  }

  const main = (label: string, action: string, more: StaffButton = {}) => staffButton('primary', label, action, more)
  const tool = (label: string, action: string) => staffButton('ghost', label, action)

  const page = (key: StaffPage, tools: Buttons, content: Content, className = 'staff-page stack loose') =>
    html`<main class="main ${className}" data-staff-page="${key}">${pageHeading('', '', tools)}${content}</main>`

  const off = (text: TextKey) => notice(t(text), 'off', { icon: 'info' })
  const hint = (text: TextKey) => html`<p class="muted">${t(text)}</p>`

  function stockops(): Markup {
    if (!isOn('stockOpsEnabled')) return page('staff-stockops', '', [space(), off('staff.stockOpsOff')])
    const report = main(withoutPlus(t('staff.declare')), 'stockop')
    return page('staff-stockops', report, [space(), reports('stockop', 'stock_op')])
  }

  function counts(): Markup {
    const enabled = isOn('inventoryEnabled')
    const tools = [
      isManager() && tool(t('staff.createSession'), 'new-session'),
      writesStock() && ghost(t('inventory.count'), 'new-document', { attrs: { 'data-type': 'inventory_count' } }),
      enabled && isOn('freeCountEnabled') && main(t('staff.freeCount'), 'count'),
    ]
    if (!enabled) return page('staff-counts', tools, [space(), off('staff.countsOff')])
    const sessions = offeredSessions(client.state, actorId(), storeId(), client.now()).map(sessionRow)
    return page('staff-counts', tools, [
      ...[space(), hint('staff.countIntro')],
      ...[section(t('staff.section.sessions'), sessions), reports('count', 'inventory_count')],
    ])
  }

  function deliveries(): Markup {
    const enabled = isOn('receptionEnabled')
    const tools = [
      isManager() && tool(t('staff.announceDelivery'), 'expect-delivery'),
      enabled && isOn('freeReceptionEnabled') && main(t('staff.freeReception'), 'delivery'),
    ]
    if (!enabled) return page('staff-deliveries', tools, [space(), off('staff.receptionsOff')])
    const expected = expectedDeliveries(client.state, storeId()).map(deliveryRow)
    return page('staff-deliveries', tools, [
      ...[space(), hint('staff.deliveryIntro')],
      ...[section(t('staff.section.expected'), expected), reports('delivery', 'reception')],
    ])
  }

  function transferCard(transfer: StaffTransfer): Markup {
    const { id, status, note, requestedLines, sourceStoreName, storeName, discrepancy } = transfer
    const name = (stored: string, store: string) => stored || findById(client.state.stores, store)?.name || '—'
    const title = `${name(sourceStoreName, transfer.sourceStoreId)} → ${name(storeName, destinationOf(transfer))}`
    const goods = requestedLines.map((line) => lineLabel(client.state, line)).join(', ')
    const step = transferStep(transfer, storeId(), isManager())
    const labels = { approve: 'staff.approve', ship: 'staff.prepareShip', receive: 'staff.countReception' } as const
    const isOpen = status !== 'received' && status !== 'cancelled'
    const cancel = isManager() && isOpen && staffButton('ghost danger', t('common.cancel'), 'transfer-cancel', { id })
    const next = step && staffButton('primary', t(labels[step]), `transfer-${step}`, { id })
    const face = listRow({
      leading: uiIcon('transfer'),
      title,
      subtitle: [
        note || t('staff.betweenStores'),
        goods,
        isManager() && discrepancy && tag(t('staff.discrepancyReported'), 'red'),
      ],
      trailing: tag(statusName(status), COLOURS[status]),
      ...(isManager() && { tap: staffDoes('transfer-detail', id) }),
    })
    return html`<article class="panel review-card">${face}${(cancel || next) && html`<div class="${classes('decide', !(cancel && next) && 'is-single')}">${cancel}${next}</div>`}</article>`
  }

  function transfers(): Markup {
    const several = client.state.stores.filter(isActive).length > 1
    const direct = several && writesStock() && ghost(t('nav.directTransfer'), 'stock-transfer', { icon: 'transfer' })
    if (!isOn('transfersEnabled')) return page('staff-transfers', direct, [space(), off('staff.transfersOff')])
    const cards = storeTransfers(client.state, storeId()).reverse().map(transferCard)
    const list = cards.length
      ? html`<div class="review-cards">${cards}</div>`
      : html`<div class="panel">${empty(t('staff.noTransfers'), '', { icon: 'transfer' })}</div>`
    const request = main(t('staff.requestTransfer'), 'transfer-request')
    return page('staff-transfers', [direct, request], [space(), hint('staff.transferIntro'), list])
  }

  function activity(): Markup {
    const queue = reviews()
    const tools = isManager() && [
      tool(t(queue ? 'staff.title.activity' : 'staff.toReview'), 'review-queue'),
      tool(t('staff.teamRules'), 'config'),
    ]
    if (queue) return page('staff-activity', tools, reviewQueue(), 'staff-review')
    if (!isManager() && !isOn('activityEnabled')) {
      return page('staff-activity', tools, [space(), off('staff.activityOff'), hub()], 'staff-home')
    }
    const tasks = personalTasks(client.state, actorId(), storeId()).map(taskRow)
    const content = [space(), hub(), section(t('staff.section.tasks'), tasks, 'staff-tasks'), reports('task')]
    return page('staff-activity', tools, content, 'staff-home')
  }

  return {
    pages: {
      'staff-stockops': stockops,
      'staff-counts': counts,
      'staff-deliveries': deliveries,
      'staff-transfers': transfers,
      'staff-activity': activity,
    },
  }
}
