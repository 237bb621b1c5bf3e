/*
 * Builds the sheet of one customer from the state on this device and draws it a second time if the
 * server adds something. The balance, contact and totals go to the side, the account entries and
 * receipts to the main part. A device may hold only part of a customer's receipts, so the lists
 * compare what they have with the count from `statsOf` and say where they are incomplete. The ids
 * of customers loaded from the server are remembered across openings, because they move the date
 * from which the entries count as complete.
 */
import { chargingMethods } from '../../shared/accounts/folios.ts'
import type { ReceivableMove } from '../../shared/accounts/rows.ts'
import { overdueAmount } from '../../shared/accounts/statement.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import { signedMoney } from '../../shared/core/words.ts'
import { customerReceipts } from '../../shared/customers/sale-customer.ts'
import { receiptName } from '../../shared/documents/source.ts'
import { lineDetail, lineTitle } from '../../shared/documents/statement.ts'
import { listedTotal, paymentKind } from '../../shared/receipts/receipt-lists.ts'
import { effectivePayments } from '../../shared/receipts/records.ts'
import type { Customer } from '../../shared/schemas/people.ts'
import { runsShop } from '../../shared/schemas/role-rights.ts'
import { customerAccountId } from '../../shared/value/account.ts'
import { describeMove } from '../../shared/value/describe-move.ts'
import { accountDuesOf, agedDues } from '../../shared/value/dues.ts'
import { receivableBalance, receivableMoves, settlementById } from '../../shared/value/ledger.ts'
import type { Client } from '../client/client.ts'
import { watchPresses } from '../client/watch-presses.ts'
import { DAY_MONTH_YEAR, formatDate, formatNumber, t } from '../i18n.ts'
import { type Content, classes, html, type Markup } from '../ui/html.ts'
import { payIcon } from '../ui/icons.ts'
import { ghost, listGroup, listRow, primary, summaryRow } from '../ui/kit.ts'
import { headlineAmount, showMoneySheet } from '../ui/money-sheet.ts'
import { tag } from '../ui/states.ts'
import type { StatsOf } from './customers-page.ts'

/** The sheet of a customer: balance, contact, account entries and receipts. */

const MAX_ROWS = 50

type SheetClient = Pick<Client, 'state' | 'page' | 'money' | 'now' | 'can' | 'canView' | 'role' | 'showModal'>

export interface CustomerDeps {
  document: Document
  statsOf: StatsOf
  /**
   * Loads the customer's latest receipts that this device no longer holds. Resolves to false if the server can't be
   * asked.
   */
  ensureCustomer(id: string): Promise<boolean>
  /** Content that other subjects and plugins add. */
  extraContent(customer: Customer): Content
  /** The customer's history in other subjects, shown between account entries and receipts. */
  historyContent(customerId: string): Content
}

export function createCustomerSheet(client: SheetClient, deps: CustomerDeps) {
  const { money } = client

  function balanceSection(id: string): Markup {
    const account = customerAccountId(id)
    const amount = receivableBalance(client.state, account)
    const now = client.now()
    // Dues are aged only for a customer who owes something. At zero or with a credit, nothing can
    // be late.
    const overdue = amount > 0 ? overdueAmount(agedDues(accountDuesOf(client.state, account, now), now), amount) : 0
    const figure = headlineAmount({
      label: t('account.balanceDue'),
      amount: money(amount),
      late: overdue > 0 && t('accounts.overdue', { amount: money(overdue) }),
      look: amount < 0 ? 'is-ok' : undefined,
    })
    // Settling and the statement need a positive balance, while the limit below doesn't look at
    // it: a limit can be set before the first purchase on credit.
    const canSettle = amount > 0 && client.can('account.settle')
    const canLimit = runsShop(client.role()) && chargingMethods(client.state).length > 0
    const actions = [
      canSettle && ghost(t('account.settle'), 'settle-account', { id }),
      canSettle && ghost(t('folios.statement'), 'tf-open', { id: account }),
      // No list of accounts has customers who have never bought on credit.
      canLimit && ghost(t('accounts.limit'), 'folio-edit', { id: account }),
    ]
    return html`<div class="balance">${figure}${actions.some(Boolean) && html`<div class="balance-actions wrap">${actions}</div>`}</div>`
  }

  function contactSection({ phone, email, note, groupId }: Customer): Markup {
    const group = findById(client.state.customerGroups, groupId)?.name
    const emptyText = !phone && !email && html`<span class="muted">${t('customer.contact')} —</span>`
    // The link keeps only digits and plus signs, so "(0812) 34-56" is shown as typed but dialled
    // as "08123456".
    return html`<div class="contact">${phone && html`<a href="tel:${phone.replace(/[^\d+]/g, '')}">${phone}</a>`}${
      email && html`<a href="mailto:${email}">${email}</a>`
    }${emptyText}${group && tag(group)}${note && html`<p>${note}</p>`}</div>`
  }

  /** Customers whose latest receipts were loaded from the shop server. */
  const loadedIds = new Set<string>()

  /** The time since which this device has all receipts of the customer. Empty if it has all of them. */
  function completeSince(id: string): string {
    const { state } = client
    const receipts = customerReceipts(state, id)
    // Only sales are compared with the count, since the receipts may include other types. An empty
    // string sorts before every date, so the caller's filter then keeps all entries.
    if (deps.statsOf(id).count <= receipts.filter(({ type }) => type === 'SALE').length) return ''
    // After loading, the list is complete back to the 50th receipt from the end: with 60 receipts,
    // that is the one at index 10. With fewer than 50, `at` finds nothing and the start of the
    // device's history counts, as it does before loading.
    return (loadedIds.has(id) && receipts.at(-MAX_ROWS)?.at) || String(state.history?.from ?? '')
  }

  function accountSection(id: string): Markup | false {
    const { state } = client
    const since = completeSince(id)
    const allMoves = receivableMoves(state, customerAccountId(id)).sort((a, b) => (a.at < b.at ? 1 : -1))
    // Entries from before that time are hidden, because others of the same period may be missing
    // here and the list would have gaps.
    const moves = allMoves.filter(({ at }) => at >= since)
    // With 12 entries, 5 of them too old, 7 are shown with a note that gives the date. With 50 or
    // more left, the list is full and the note is dropped.
    const hasOlderMoves = moves.length < MAX_ROWS && moves.length < allMoves.length
    const row = (move: ReceivableMove) => {
      const line = { ...move, about: describeMove(state, move) ?? {} }
      const receipt = rowById(state.sales, move.id) ?? settlementById(state, move.id)
      return listRow({
        title: lineTitle(line, t),
        subtitle: [formatDate(move.at), lineDetail(line, t, money)].filter(Boolean).join(' · '),
        trailing: html`<span class="${classes('amount', move.amount < 0 && 'is-credit')}">${signedMoney(move.amount, money)}</span>`,
        ...(receipt && { action: 'receipt', id: move.id }),
      })
    }
    // A customer without any account entry gets no section. If all entries are too old, the
    // section stays, with just the note.
    return (
      allMoves.length > 0 &&
      html`<section><h3>${t('account.movements')}</h3>${listGroup(moves.slice(0, MAX_ROWS).map(row))}${
        hasOlderMoves &&
        html`<p class="muted">${t('customer.movesSince', { date: formatDate(since, DAY_MONTH_YEAR) })}</p>`
      }</section>`
    )
  }

  function receiptsSection(id: string): Markup {
    const { state } = client
    const { count } = deps.statsOf(id)
    // Takes the last 50 and turns them round, so the end of the list comes first.
    const sales = customerReceipts(state, id).slice(-MAX_ROWS).reverse()
    const rows = sales.map((sale) =>
      listRow({
        title: `#${receiptName(state, sale)}`,
        subtitle: formatDate(sale.at),
        leading: payIcon(paymentKind(state.paymentMethods, sale, effectivePayments(state, sale))),
        trailing: html`<span class="amount">${money(listedTotal(sale))}</span>`,
        action: 'receipt',
        id: sale.id,
      }),
    )
    // "No results" appears only if the count is zero too. With 80 purchases and 50 rows, the line
    // below gives both numbers. With no rows but a count above zero, that line stands alone.
    return html`<section><h3>${t('customer.receipts')}</h3>${rows.length ? listGroup(rows) : !count && html`<p class="muted">${t('list.noResults')}</p>`}${
      count > rows.length && html`<p class="muted">${t('list.ofTotal', { shown: rows.length, total: count })}</p>`
    }</section>`
  }

  function showCustomer(id: string): void {
    const customer = findById(client.state.customers, id)
    // An unknown id throws before a sheet is opened.
    if (!customer) throw new Error(t('error.UNKNOWN_CUSTOMER'))
    const { count, total } = deps.statsOf(id)
    const points = summaryRow(t('customer.loyaltyPoints'), formatNumber(customer.points ?? 0))
    const purchases = summaryRow(t('customer.purchases'), formatNumber(count))
    const facts = html`<div>${points}${purchases}${summaryRow(t('customer.totalSpent'), money(total))}</div>`
    const editButton =
      client.can('customers.write') &&
      ghost(t('customer.edit'), 'edit-entity', { id, attrs: { 'data-entity': 'customers' } })
    const sellButton = client.canView('pos') && primary(t('customer.useInSale'), 'use-customer', id)
    const main = html`${deps.extraContent(customer)}${accountSection(id)}${deps.historyContent(id)}${receiptsSection(id)}`
    const side = html`${balanceSection(id)}${contactSection(customer)}${facts}`
    showMoneySheet(client, customer.name, { name: 'customer', side, next: html`${sellButton}${editButton}`, main })
  }

  const findSheet = () => deps.document.querySelector('#modal-root .modal')

  /** Shows a customer at once with the data on this device, and again after the server has sent more. */
  return function customerDetail(id: string): void {
    showCustomer(id)
    // Changes when sales arrive or when the entries become complete from another date. Comparing
    // this text avoids a redraw that would show the same.
    const dataVersion = () => `${client.state.sales.length} ${completeSince(id)}`
    // Read after the first drawing, so that `shownSheet` is the sheet just opened, and before the
    // request, so that the version describes what it shows.
    const [shownSheet, previousVersion] = [findSheet(), dataVersion()]
    const hasMovedOn = watchPresses(client.page)
    deps.ensureCustomer(id).then(
      (isRead) => {
        // Must come before the comparison, since `completeSince` reads this set. It's noted even
        // if the sheet has been left, so the next opening uses the loaded receipts at once.
        if (isRead) loadedIds.add(id)
        // Draws again only if the same sheet element is still there, no button was pressed
        // meanwhile and the data differs. Otherwise a late answer could cover what the operator
        // has moved on to.
        if (shownSheet === findSheet() && !hasMovedOn() && dataVersion() !== previousVersion) showCustomer(id)
      },
      // The receipts of the last days are on this device anyway.
      () => undefined,
    )
  }
}
