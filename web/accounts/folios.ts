/*
 * Connects the account features of the till, and draws the account sheet and the receipt of a
 * settlement. Opening an account goes through `showLatest`, which passes a statement to
 * `showSheet`. The buttons there name actions, which lead on to the settlement, the check-out or
 * the statement. A settlement comes back with its id and amount, and its receipt text is stored
 * under that id for printing and sharing. The parts are created once and reach each other through
 * the functions passed between them.
 */
import { isLeaving } from '../../shared/accounts/folios.ts'
import { type AccountStatement, overdueAmount } from '../../shared/accounts/statement.ts'
import { DEFAULT_BUSINESS_NAME } from '../../shared/documents/presentation.ts'
import { type Account, findAccount } from '../../shared/value/account.ts'
import { receivableBalance } from '../../shared/value/ledger.ts'
import type { ActionTable, Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { receiptWords } from '../documents/receipt-words.ts'
import { t } from '../i18n.ts'
import { classes, html, type Markup } from '../ui/html.ts'
import { ghost, listGroup, listRow, primary, tile } from '../ui/kit.ts'
import { showMoneySheet } from '../ui/money-sheet.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { accountDetails, balanceFigure, dayAndMonth, limitLine, lineDetail, lineTitle } from './account-words.ts'
import { createCheckOut } from './check-out.ts'
import { type CreditDeps, createCredit } from './credit.ts'
import { createFoliosPage } from './folios-page.ts'
import { createShowLatest } from './latest-statement.ts'
import { createServedAccounts, type ServedClient } from './served-accounts.ts'
import { createSettleSheet, type SettleClient } from './settle-sheet.ts'
import { createSignatureScreen, createSignatures } from './signature.ts'
import { createStatements, type StatementDeps, textPaper } from './statements.ts'
import { createStaySheet, stayTile } from './stay-sheet.ts'
import { unsettleButton, unsettleRow } from './unsettle-button.ts'
import { createUnsettleSheet } from './unsettle-sheet.ts'

/** Accounts at the till: their sheet, their settlement and the check-out. */

const MAX_LATEST_MOVES = 5

type FolioClient = SettleClient & ServedClient & Pick<Client, 'canView' | 'role'>

/**
 * `statementOf` is left out because `createFolioUI` takes it from the served accounts and not from
 * its caller.
 */
interface FolioDeps extends Omit<StatementDeps, 'statementOf'> {
  document: Document
  store: Storage | undefined
  showReceipt(id: string): unknown
  payOut: CreditDeps['payOut']
}

export function createFolioUI(client: FolioClient, deps: FolioDeps) {
  const { money } = client
  const { document } = deps
  const served = createServedAccounts(client)
  const showLatest = createShowLatest(client, served, document)
  const statements = createStatements(client, { ...deps, ...served })
  const settleSheet = createSettleSheet(client, document)
  const unsettleSheet = createUnsettleSheet(client, deps)
  const signatures = createSignatures(deps.store)
  // Credit and check-out need each other. The arrow function reads `checkOut` only when a credit
  // has been dealt with, long after the next statement has set it. Passing
  // `checkOut.departureSheet` directly would throw here, since a `const` can't be read before its
  // declaration has run.
  const credit = createCredit(client, { payOut: deps.payOut, continueCheckOut: (id) => checkOut.departureSheet(id) })
  const checkOut = createCheckOut(client, {
    statements,
    showLatest,
    settleAccount: settleSheet.settleAccount,
    creditRows: credit.creditRows,
  })
  const signing = createSignatureScreen(client, { document, statements, signatures })
  const page = createFoliosPage(client, openSheet, document)
  // The callback opens the account sheet only while the folios page is in view; on other pages it
  // does nothing.
  const stay = createStaySheet(client, document, (id) => client.page.view === 'folios' && openSheet(id))

  // ---------- the folio ----------

  function latestMoves(lines: AccountStatement['lines']): Markup {
    // Takes the last five lines and turns them round: of 8 lines it shows 8, 7, 6, 5 and 4.
    // `slice` makes a copy, so `reverse`, which works in place, leaves the statement's own order
    // alone. `showLatest` compares those lines later.
    const rows = lines.slice(-MAX_LATEST_MOVES).reverse()
    if (!rows.length) return html`<p class="muted">${t('accounts.noneOwes')}</p>`
    return html`<section><h3>${t('folios.lastMoves')}</h3>${listGroup(
      rows.map((line) =>
        listRow({
          title: lineTitle(line),
          subtitle: [dayAndMonth(line.at), lineDetail(line, money)].filter(Boolean).join(' · '),
          trailing: html`<span class="${classes('amount', line.amount < 0 && 'is-credit')}">${money(line.amount)}</span>`,
        }),
      ),
    )}</section>`
  }

  /** The check-out is the main button for guests who leave or owe nothing, and the settlement for the others. */
  function nextSteps(account: Account, balance: number) {
    const { id, kind } = account
    const settle = t('folios.settle')
    const settleWithAmount = labelWithAmount(settle, money(balance))
    // A customer account has no check-out, so it gets a settlement button if it owes something and
    // no button otherwise.
    if (kind === 'customer') return balance > 0 && primary(settleWithAmount, 'tf-settle', id)
    // A guest who leaves and owes 50 gets both buttons, with the settlement as the lesser one.
    // With a balance of 0 or a credit, only the check-out is left, as there is nothing to settle.
    if (isLeaving(account, client.now()) || balance <= 0) {
      return html`${balance > 0 && ghost(settle, 'tf-settle', { id })}${primary(t('folios.checkout'), 'tf-checkout', id)}`
    }
    return html`${ghost(t('folios.checkout'), 'tf-checkout', { id })}${primary(settleWithAmount, 'tf-settle', id)}`
  }

  function showSheet(id: string, { closing, aged, lines }: AccountStatement): void {
    const { state } = client
    const account = findAccount(state, id)
    if (!account) return
    const overdue = overdueAmount(aged, closing)
    const notes = [limitLine(client, account), accountDetails(client, account)]
    const figure = balanceFigure(money, { amount: closing, late: overdue, notes })
    // A closed account still shows its balance and latest moves, but loses the tiles and the next
    // step. The row to undo a settlement doesn't depend on this and stays if `unsettleRow` returns
    // one.
    const isClosed = account.status === 'closed'
    const remind = overdue > 0 && tile('whatsapp', t('folios.remind'), 'tf-remind', id)
    const tiles = html`<div class="action-tiles">${tile('receipt', t('folios.statement'), 'tf-statement', id)}${stayTile(client, account)}${remind}</div>`
    const unsettle = unsettleRow(client, id)
    const side = html`${figure}${isClosed ? html`<p class="muted">${t('accounts.status.closed')}</p>` : tiles}${unsettle && listGroup(unsettle)}`
    const next = isClosed ? '' : nextSteps(account, closing)
    showMoneySheet(client, account.label || id, { name: 'folio-sheet', side, next, main: latestMoves(lines) })
  }

  // An id without an account in the local state opens nothing and starts no sync.
  function openSheet(id: string): void {
    if (findAccount(client.state, id)) showLatest(id, (statement) => showSheet(id, statement))
  }

  // ---------- the receipt of a settlement ----------

  /** By settlement, until the page is reloaded. */
  const receipts = new Map<string, { accountId: string; text: string }>()

  // The remaining balance is read from the state at the moment of the call. The settlement must
  // already be in the state by then, or the receipt would show the old debt as the balance
  // afterwards.
  function settlementText(accountId: string, amount: number): string {
    const { state } = client
    // Words, amounts and the date come from the shop's settings for receipts and not from the
    // screen's `t` and `money`. The new names keep those two from being hidden.
    const { t: word, money: sum, date } = receiptWords(state.settings)
    const remaining = sum(receivableBalance(state, accountId))
    return [
      state.settings.businessName || DEFAULT_BUSINESS_NAME,
      word('account.settlementReceipt'),
      findAccount(state, accountId)?.label,
      `${word('account.settlementLine')}: ${sum(amount)}`,
      `${word('account.balanceAfter')}: ${remaining}`,
      date(client.now()),
    ]
      .filter(Boolean)
      .join('\n')
      .concat('\n')
  }

  /** Shows the receipt of the settlement `id`. */
  function settlementSheet(accountId: string, id: string, amount: number): void {
    const text = settlementText(accountId, amount)
    // Stored before the sheet is shown, because its print and share buttons carry only the
    // settlement's id. The text stays as it was at the settlement, even if the account is charged
    // later.
    receipts.set(id, { accountId, text })
    const image = signatures.imageOf(id)
    const remaining = receivableBalance(client.state, accountId)
    const figure = balanceFigure(money, { label: t('account.balanceAfter'), amount: remaining })
    const buttons = html`<div class="action-tiles">${tile('print', t('common.print'), 'tf-print-text', id)}${tile('whatsapp', t('statement.whatsapp'), 'tf-share-text', id)}</div>`
    // Without a stored signature `image` is falsy, and the paper is shown with the text alone.
    const signature = image && html`<img src="${image}" alt="${t('folios.sign.title')}">`
    const side = html`${figure}${unsettleButton(client, { id })}`
    const main = html`${textPaper(text)}${signature}`
    showMoneySheet(client, t('folios.settleReceipt'), { name: 'folio-settlement', side, next: buttons, main })
  }

  // There are two ways to settle. `tf-settle` ends in the text receipt of this screen, while
  // `settle-account` passes `showReceipt` on, so that its receipt is shown by the caller's
  // function.
  const actions: ActionTable = {
    'tf-open': ({ dataset }) => openSheet(dataset.id ?? ''),
    'tf-settle': ({ dataset: { id = '' } }) =>
      settleSheet.settleAccount(id, (settlement, amount) => settlementSheet(id, settlement, amount)),
    'settle-account': ({ dataset }) => settleSheet.settleCustomer(dataset.id ?? '', deps.showReceipt),
    'tf-print-text': ({ dataset: { id = '' } }) => {
      // The map is empty after a reload. An id that isn't in it makes the button do nothing.
      const receipt = receipts.get(id)
      return receipt && statements.printText('settlement', id, t('folios.settleReceipt'), receipt.text)
    },
    'tf-share-text': ({ dataset: { id = '' } }) => {
      const receipt = receipts.get(id)
      if (receipt) statements.previewMessage(receipt.accountId, receipt.text, client.closeModal)
    },
  }
  return {
    actions,
    parts: [page, stay, statements, settleSheet, unsettleSheet, checkOut, credit, signing],
  } satisfies Screen
}
