/*
 * Renders the five staff pages as markup, reading the state, the active store and the person's
 * rights anew at each call. Small helpers first work out what is open for this person in this
 * store, and the same lists feed the tiles, the pages and the number of drafts. Row builders turn
 * those records into list rows and cards, and the page functions set them under a heading with the
 * tools that the person may use. Buttons carry only action names and ids, so nothing here sends a
 * command. Many helpers return false for a part that doesn't apply, which leaves it out of the
 * markup.
 */
import { staffInStore } from '../../shared/access/write-stores.ts'
import { localDay } from '../../shared/core/time.ts'
import { findById, isActive } from '../../shared/core/validate.ts'
import { clockStatus, openBreakOf, openEntryOf } from '../../shared/plugins/team/time-entries.ts'
import type { StaffConfig } from '../../shared/staff/config.ts'
import { isCountExcluded } from '../../shared/staff/counts.ts'
import {
  destinationOf,
  expectedDeliveries,
  isShopManager,
  offeredSessions,
  pendingApprovals,
  personalTasks,
  storeTransfers,
  transferStep,
} from '../../shared/staff/open-work.ts'
import type { CountSession, ExpectedDelivery, StaffDocument, StaffTransfer, Task } from '../../shared/staff/rows.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client } from '../client/client.ts'
import { DAY_MONTH, formatDate, type TextKey, t } from '../i18n.ts'
import { listEnd } from '../shell/list-end.ts'
import type { PageKey } from '../shell/page-list.ts'
import { type Content, classes, html, joinFacts, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { type Buttons, dataAttr, ghost, listGroup, listRow, statusLine } from '../ui/kit.ts'
import { empty, notice, tag } from '../ui/states.ts'
import { pageHeading } from '../ui/tables.ts'
import { staffAction, staffButton } from './markup.ts'
import { documentIcon, documentName, documentStatus, lineLabel, statusName, taskTitle, withoutPlus } from './words.ts'

/** The staff pages: open work, and the person's own reports. */

export const STAFF_PAGES = [
  'staff-stockops',
  'staff-counts',
  'staff-deliveries',
  'staff-transfers',
  'staff-activity',
] as const satisfies readonly PageKey[]
type StaffPage = (typeof STAFF_PAGES)[number]

/** The tab with the documents that wait for a manager. */
export const REVIEW_TAB = 'review'

/**
 * A status that isn't listed gives undefined, so its tag gets no colour.
 */
const STATUS_COLOURS: Readonly<Record<string, 'orange' | 'red'>> = {
  submitted: 'orange',
  requested: 'orange',
  rejected: 'red',
}

/**
 * Takes the part after "staff.hub." of each text key, so "staff.hub.sessions" yields "sessions"
 * and a tile can't name a text that doesn't exist. The detour through an inferred Key makes the
 * inner condition test each member of the union; tested directly, the union as a whole would fail
 * and give never.
 */
type TileText = TextKey extends infer Key ? (Key extends `staff.hub.${infer Name}` ? Name : never) : never

type PagesClient = Pick<Client, 'state' | 'page' | 'envelope' | 'can' | 'canView' | 'now'>

export function createStaffPages(client: PagesClient, { actorId }: { actorId(): string }) {
  // A function, because the active store can change after the pages were created.
  const storeId = () => client.page.activeStore
  /** True for managers who may approve reports, which all that managers do here needs. */
  const isManager = () => isShopManager(client.state, actorId()) && client.can('stock.review')
  // A missing config or flag counts as on, and only an explicit false turns a feature off. The
  // rules form ticks its checkboxes by the same test.
  const isOn = (flag: keyof StaffConfig) => client.state.staffConfig?.[flag] !== false
  /** Managers may also count and move stock directly, without approval. */
  const canWriteStock = () => isShopManager(client.state, actorId()) && client.can('stock.write')
  // The tab alone isn't enough: someone who isn't a manager with review rights gets the ordinary
  // activity page even on this tab.
  const isReviewing = () => isManager() && client.page.tab === REVIEW_TAB

  // ---------- open work ----------

  const openSessions = () => offeredSessions(client.state, actorId(), storeId(), client.now())
  const openDeliveries = () => expectedDeliveries(client.state, storeId(), client.now())
  // Depends on the store as well as the role, so one transfer can need a different step at its
  // source and at its destination.
  const nextStep = (transfer: StaffTransfer) => transferStep(transfer, storeId(), isManager())
  // Keeps only transfers with something to do here, for the tile and the drafts. The transfers
  // page itself lists the others too.
  const openTransfers = () => storeTransfers(client.state, storeId()).filter(nextStep)
  const ownTasks = () => personalTasks(client.state, actorId(), storeId())

  // ---------- rows ----------

  const section = (title: string, rows: readonly Markup[], className = '') =>
    rows.length > 0 && html`<section class="${className}"><h2>${title}</h2>${listGroup(rows)}</section>`

  function sessionRow(session: CountSession): Markup {
    // An excluded person still sees the session, but disabled and with the reason, instead of
    // wondering where it went.
    const excluded = isCountExcluded(session, actorId())
    const kind = t(session.recount ? 'staff.recountIndependent' : 'staff.countSession')
    return listRow({
      leading: uiIcon('count'),
      title: session.title,
      subtitle: [[kind, session.note].filter(Boolean).join(' · '), excluded && t('staff.recountOtherPerson')],
      tap: staffAction('count', session.id),
      go: t(excluded ? 'staff.reservedOther' : 'staff.start'),
      attrs: { disabled: excluded },
    })
  }

  function deliveryRow({ id, reference, supplierName, supplierId, lines }: ExpectedDelivery): Markup {
    const goods = lines.map((line) => lineLabel(client.state, line)).join(', ')
    // A supplier name stored with the delivery wins over the one looked up by id, and a dash shows
    // if neither is known.
    return listRow({
      leading: uiIcon('delivery'),
      title: reference || t('staff.expectedDelivery'),
      subtitle: [supplierName || findById(client.state.suppliers, supplierId)?.name || '—', goods],
      tap: staffAction('delivery', id),
      go: t('staff.start'),
    })
  }

  /** Whoever may not send reports only ticks a task off, unless it asks for a count or a delivery. */
  function taskButton({ id, refId }: Task) {
    const go = t('staff.start')
    // This right comes first, so its holders open every task through the staff action, also one
    // that asks for a count.
    if (client.can('stock.submit')) return { tap: staffAction('task', id), go }
    // A task with a refId points to other work, so it can't simply be ticked off. The result is
    // then false, and spreading false into the row adds no button.
    return !refId && client.can('task.complete') && { action: 'complete-task', id, go }
  }

  function taskRow(task: Task): Markup {
    const dueDate = task.dueDate || task.dueAt
    // Compares whole local days, not times: a task due at 18:00 today is already marked at 09:00,
    // and one for tomorrow isn't. Without a date nothing is marked.
    const isDue = dueDate && localDay(Date.parse(dueDate)) <= localDay(Date.parse(client.now()))
    const dueText =
      dueDate &&
      html`<span class="${isDue && 'is-due'}">${t('staff.due', { date: formatDate(dueDate, DAY_MONTH) })}</span>`
    return listRow({
      leading: uiIcon('task'),
      title: taskTitle(task),
      subtitle: [task.description, dueText],
      ...taskButton(task),
    })
  }

  // A finished task has no count of items, while any other report without lines shows 0. Photos
  // are mentioned only if there are some.
  function documentFacts({ createdAt, author, lines, photos, type }: StaffDocument, withAuthor: boolean): string {
    return joinFacts([
      formatDate(createdAt),
      withAuthor && author?.name,
      type !== 'task_done' && t('staff.declaredItems', { count: lines?.length ?? 0 }),
      photos?.length && t('staff.photos', { count: photos.length }),
    ])
  }

  const statusTag = (status: string): Markup => tag(statusName(status), STATUS_COLOURS[status])

  const documentRow = (document: StaffDocument): Markup =>
    listRow({
      leading: uiIcon(documentIcon(document.type)),
      title: documentName(document.type),
      subtitle: [documentFacts(document, document.actor !== actorId())],
      trailing: statusTag(documentStatus(client.state, document)),
      tap: staffAction('document', document.id),
    })

  // ---------- lists ----------

  const ownDocuments = (type?: StaffDocument['type']) =>
    client.state.staffDocuments
      .filter((row) => row.storeId === storeId() && row.actor === actorId() && (!type || row.type === type))
      .reverse()

  function ownReports(icon: IconName, type?: StaffDocument['type']): Markup {
    // The newest entry of the stored list comes first. Filtering has already made a new array, so
    // reversing it leaves the order in the state alone. Without a type, reports of all kinds are
    // listed.
    const rows = ownDocuments(type).map(documentRow)
    const list = rows.length
      ? listGroup(rows)
      : html`<div class="panel">${empty(t('staff.noReports'), '', { icon })}</div>`
    return html`<section><h2>${t('staff.myReports')}</h2>${list}${listEnd(client.state, 'staffDocuments')}</section>`
  }

  /** The documents and transfers that wait for a manager, with buttons to decide on each card. */
  function reviewQueue(): Content {
    const { reports, transfers } = pendingApprovals(client.state, storeId())
    const documentCard = (document: StaffDocument) => {
      const { id, type } = document
      // Damaged and missing goods are listed only in the report, and don't lower the quantities that it adds.
      const hasProblems = type === 'reception' && document.data.anomalies.length > 0
      // Counts must be opened before a decision, and so must deliveries with anomalies. A delivery
      // with an empty list of anomalies, or a stock movement, can be applied straight from the
      // card.
      const nextButton =
        type === 'inventory_count' || hasProblems
          ? staffButton('primary', t('staff.review.check'), 'review-open', { id })
          : staffButton('primary', t('staff.applyReview'), 'quick-apply', { id })
      // The author is named on each card, since the queue mixes reports of several people.
      const summaryRow = listRow({
        leading: uiIcon(documentIcon(type)),
        title: documentName(type),
        subtitle: [documentFacts(document, true)],
        tap: staffAction('document', id),
      })
      return html`<article class="panel review-card">${summaryRow}<div class="decide">${staffButton('ghost danger', t('staff.reject'), 'quick-reject', { id })}${nextButton}</div></article>`
    }
    const cardSection = (title: string, cards: readonly Markup[]) =>
      html`<section><h2>${title}</h2><div class="review-cards">${cards}</div></section>`
    // Shown only if both lists are empty. If just one is, its section is left out below and the
    // other stands alone.
    if (!reports.length && !transfers.length) {
      return html`<div class="panel">${empty(t('staff.noReports'), '', { icon: 'task' })}</div>`
    }
    return [
      transfers.length > 0 && cardSection(t('nav.staff-transfers'), transfers.reverse().map(transferCard)),
      reports.length > 0 && cardSection(t('staff.reportsToReview'), reports.reverse().map(documentCard)),
    ]
  }

  // ---------- the tiles ----------

  /** Shows a number only if something is waiting. */
  function pageTile(
    page: StaffPage,
    icon: IconName,
    flag: keyof StaffConfig,
    subtitle: string,
    waiting = 0,
  ): Markup | false {
    // A tile disappears if its feature is off or the person may not view its page, so the two
    // conditions are independent of what is waiting.
    if (!isOn(flag) || !client.canView(page)) return false
    return html`<button type="button" class="${classes('door', waiting > 0 && 'is-waiting')}" ${dataAttr('navigate', page)}>${uiIcon(icon)}${waiting > 0 && html`<b class="door-count amount">${waiting}</b>`}<span class="list-title">${t(`nav.${page}`)}</span><span class="list-subtitle">${subtitle}</span></button>`
  }

  function clockRow(): Markup | false {
    if (!client.canView('timeclock')) return false
    const entry = openEntryOf(client.state, actorId())
    const openBreak = openBreakOf(entry)
    // During a break the time shown is the start of the break, otherwise the time of clocking in.
    const time = formatDate(openBreak?.start ?? entry?.clockIn, { hour: '2-digit', minute: '2-digit' })
    const text = t(`timeclock.status.${clockStatus(client.state, actorId())}`, { time })
    // The status is "ok" only while the person is clocked in and not on a break. Both a break and
    // no open entry give "warn".
    return listRow({
      title: t('nav.timeclock'),
      leading: uiIcon('timeclock'),
      trailing: statusLine(text, entry && !openBreak ? 'ok' : 'warn'),
      action: 'navigate',
      id: 'timeclock',
    })
  }

  function workTiles(): Markup {
    const sessionCount = openSessions().length
    const deliveryCount = openDeliveries().length
    const transferCount = openTransfers().length
    // Zero picks the second key: 3 sessions use "staff.hub.sessions" with the count 3, and none
    // use "staff.hub.countsNone".
    const countText = (count: number, someKey: TileText, noneKey: TileText) =>
      t(`staff.hub.${count ? someKey : noneKey}`, { count })
    const tiles = [
      pageTile(
        'staff-counts',
        'count',
        'inventoryEnabled',
        countText(sessionCount, 'sessions', 'countsNone'),
        sessionCount,
      ),
      pageTile(
        'staff-deliveries',
        'delivery',
        'receptionEnabled',
        countText(deliveryCount, 'deliveries', 'deliveriesNone'),
        deliveryCount,
      ),
      pageTile(
        'staff-transfers',
        'transfer',
        'transfersEnabled',
        countText(transferCount, 'transfers', 'transfersNone'),
        transferCount,
      ),
      pageTile('staff-stockops', 'stockop', 'stockOpsEnabled', t('staff.hub.stockops')),
    ]
    // False if the person may not view the time clock, in which case the list around it is left
    // out too.
    const clock = clockRow()
    return html`<section class="hub"><h2>${t('staff.hub.title')}</h2><div class="doors">${tiles}</div>${clock && listGroup(clock)}</section>`
  }

  // ---------- pages ----------

  /** Leaves out drafts of work that colleagues have finished since, which can't be opened any more. */
  function countDrafts(): number {
    // Every kind of work that a draft can belong to must be in this list, or its drafts would go
    // uncounted.
    const openWork = [...openSessions(), ...openDeliveries(), ...openTransfers(), ...ownTasks()]
    // Draft keys start with person and store. The closing colon keeps the store "main" apart from
    // one called "main2".
    const prefix = `${actorId()}:${storeId()}:`
    // A draft counts if its key ends in the id of open work, or in "free" for a report that was
    // started without any. So "ana:main:count:free" always counts, and "ana:main:delivery:d7" only
    // while d7 is expected. The colon before the id stops "7" from matching "17".
    const isOpen = (key: string) => ['free', ...openWork.map(({ id }) => id)].some((id) => key.endsWith(`:${id}`))
    return Object.keys(client.envelope?.staffDrafts ?? {}).filter((key) => key.startsWith(prefix) && isOpen(key)).length
  }

  function storeAndDraftsLine(): Markup {
    const drafts = countDrafts()
    const store = nameOfStore(client.state, storeId())
    const texts = [t('staff.yourSpace', { store }), drafts > 0 && t('staff.draftsKept', { count: drafts })]
    return html`<p class="muted staff-space">${texts.filter(Boolean).join(' · ')}</p>`
  }

  const primaryButton = (label: string, action: string) => staffButton('primary', label, action)
  const ghostButton = (label: string, action: string) => staffButton('ghost', label, action)

  const staffPage = (key: StaffPage, tools: Buttons, content: Content, className = 'staff-page stack loose') =>
    html`<main class="main ${className}" data-staff-page="${key}">${pageHeading('', '', tools)}${content}</main>`

  const disabledNotice = (text: TextKey) => notice(t(text), 'off', { icon: 'info' })
  const hintText = (text: TextKey) => html`<p class="muted">${t(text)}</p>`

  function renderStockOps(): Markup {
    // With the feature off, the notice replaces the person's earlier reports as well as the
    // button.
    if (!isOn('stockOpsEnabled'))
      return staffPage('staff-stockops', '', [storeAndDraftsLine(), disabledNotice('staff.stockOpsOff')])
    const report = primaryButton(withoutPlus(t('staff.declare')), 'stockop')
    return staffPage('staff-stockops', report, [storeAndDraftsLine(), ownReports('stockop', 'stock_op')])
  }

  function renderCounts(): Markup {
    const enabled = isOn('inventoryEnabled')
    // The two manager buttons stay even if staff counts are off. The free count needs both its own
    // flag and the general one. The direct count runs the general action for new documents, not
    // one of the staff actions.
    const tools = [
      isManager() && ghostButton(t('staff.createSession'), 'new-session'),
      canWriteStock() && ghost(t('inventory.count'), 'new-document', { attrs: { 'data-type': 'inventory_count' } }),
      enabled && isOn('freeCountEnabled') && primaryButton(t('staff.freeCount'), 'count'),
    ]
    if (!enabled) return staffPage('staff-counts', tools, [storeAndDraftsLine(), disabledNotice('staff.countsOff')])
    // With no sessions, section returns false, so its heading disappears along with the list.
    const sessions = openSessions().map(sessionRow)
    return staffPage('staff-counts', tools, [
      ...[storeAndDraftsLine(), hintText('staff.countIntro')],
      ...[section(t('staff.section.sessions'), sessions), ownReports('count', 'inventory_count')],
    ])
  }

  function renderDeliveries(): Markup {
    const enabled = isOn('receptionEnabled')
    // Announcing stays possible for managers while receptions are off, since only the staff's own
    // button depends on the flags.
    const tools = [
      isManager() && ghostButton(t('staff.announceDelivery'), 'expect-delivery'),
      enabled && isOn('freeReceptionEnabled') && primaryButton(t('staff.freeReception'), 'delivery'),
    ]
    if (!enabled)
      return staffPage('staff-deliveries', tools, [storeAndDraftsLine(), disabledNotice('staff.receptionsOff')])
    const expected = openDeliveries().map(deliveryRow)
    return staffPage('staff-deliveries', tools, [
      ...[storeAndDraftsLine(), hintText('staff.deliveryIntro')],
      ...[section(t('staff.section.expected'), expected), ownReports('delivery', 'reception')],
    ])
  }

  function transferCard(transfer: StaffTransfer): Markup {
    const { id, status, note, requestedLines, sourceStoreName, storeName, discrepancy } = transfer
    // Names stored with the transfer come first, so it stays readable if the store can't be found.
    // The inner id is that of a store and hides the transfer's own.
    const storeLabel = (storedName: string, id: string) => storedName || findById(client.state.stores, id)?.name || '—'
    const title = `${storeLabel(sourceStoreName, transfer.sourceStoreId)} → ${storeLabel(storeName, destinationOf(transfer))}`
    const goods = requestedLines.map((line) => lineLabel(client.state, line)).join(', ')
    // No step means that this person has nothing to do here at the moment, so there is no main
    // button.
    const step = nextStep(transfer)
    const labels = { approve: 'staff.approve', ship: 'staff.prepareShip', receive: 'staff.countReception' } as const
    const isOpen = status !== 'received' && status !== 'cancelled'
    // Managers can cancel at any stage until the transfer is received or cancelled, also when the
    // next step isn't theirs.
    const cancelButton =
      isManager() && isOpen && staffButton('ghost danger', t('common.cancel'), 'transfer-cancel', { id })
    // The step is part of the action name, so "ship" leads to "transfer-ship". A new step needs a
    // label above and an action of that name.
    const nextButton = step && staffButton('primary', t(labels[step]), `transfer-${step}`, { id })
    // Only managers can tap the row for details, and only they see that a discrepancy was
    // reported.
    const summaryRow = listRow({
      leading: uiIcon('transfer'),
      title,
      subtitle: [
        note || t('staff.betweenStores'),
        goods,
        isManager() && discrepancy && tag(t('staff.discrepancyReported'), 'red'),
      ],
      trailing: statusTag(status),
      ...(isManager() && { tap: staffAction('transfer-detail', id) }),
    })
    // The bar for buttons is left out if there are none, and gets the class is-single if there is
    // just one of the two.
    return html`<article class="panel review-card">${summaryRow}${(cancelButton || nextButton) && html`<div class="${classes('decide', !(cancelButton && nextButton) && 'is-single')}">${cancelButton}${nextButton}</div>`}</article>`
  }

  function renderTransfers(): Markup {
    // A direct transfer changes the stock of both stores, which managers of one store may not.
    const { staff, stores } = client.state
    const member = findById(staff, actorId())
    // Counts active stores in which this person works. With two stores of which one is inactive,
    // the count is 1 and there's no direct transfer.
    const hasSeveralStores =
      stores.filter((store) => isActive(store) && staffInStore(client.state, member, store.id)).length > 1
    const directButton =
      hasSeveralStores && canWriteStock() && ghost(t('nav.directTransfer'), 'stock-transfer', { icon: 'transfer' })
    // Turning transfers off stops requests and hides the list, but managers of several stores keep
    // the direct button.
    if (!isOn('transfersEnabled'))
      return staffPage('staff-transfers', directButton, [storeAndDraftsLine(), disabledNotice('staff.transfersOff')])
    const cards = storeTransfers(client.state, storeId()).reverse().map(transferCard)
    const list = cards.length
      ? html`<div class="review-cards">${cards}</div>`
      : html`<div class="panel">${empty(t('staff.noTransfers'), '', { icon: 'transfer' })}</div>`
    const requestButton = primaryButton(t('staff.requestTransfer'), 'transfer-request')
    return staffPage(
      'staff-transfers',
      [directButton, requestButton],
      [storeAndDraftsLine(), hintText('staff.transferIntro'), list],
    )
  }

  function renderActivity(): Markup {
    // Worked out once, so the label of the button and the content below agree: in the queue it
    // leads back to the activity, elsewhere to the queue.
    const showsQueue = isReviewing()
    const tools = isManager() && [
      ghostButton(t(showsQueue ? 'staff.title.activity' : 'staff.toReview'), 'review-queue'),
      ghostButton(t('staff.teamRules'), 'config'),
    ]
    if (showsQueue) return staffPage('staff-activity', tools, reviewQueue(), 'staff-review')
    // The flag applies only to those who can't review, so managers keep the page. Even when it is
    // off, the tiles remain as the way to the other pages.
    if (!isManager() && !isOn('activityEnabled')) {
      return staffPage(
        'staff-activity',
        tools,
        [storeAndDraftsLine(), disabledNotice('staff.activityOff'), workTiles()],
        'staff-home',
      )
    }
    const tasks = ownTasks().map(taskRow)
    const content = [
      storeAndDraftsLine(),
      workTiles(),
      section(t('staff.section.tasks'), tasks, 'staff-tasks'),
      ownReports('task'),
    ]
    return staffPage('staff-activity', tools, content, 'staff-home')
  }

  // The keys must stay the same as in STAFF_PAGES, as each is also the name by which a page is
  // looked up.
  return {
    pages: {
      'staff-stockops': renderStockOps,
      'staff-counts': renderCounts,
      'staff-deliveries': renderDeliveries,
      'staff-transfers': renderTransfers,
      'staff-activity': renderActivity,
    },
  }
}
