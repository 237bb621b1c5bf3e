import { fail } from '../core/errors.ts'
import { replaceRow, rowById } from '../core/row-index.ts'
import {
  allowKeys,
  assertEnum,
  assertId,
  assertISODate,
  assertString,
  findById,
  isDayString,
} from '../core/validate.ts'
import type { SaleCustomerRow } from '../customers/rows.ts'
import { saleCustomerOf } from '../customers/sale-customer.ts'
import type { ReceiptRow } from '../receipts/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Customer } from '../schemas/people.ts'
import { runsShop } from '../schemas/role-rights.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { AccessRule, CommandTable, SentCommand } from '../state/command-table.ts'
import type { OpaqueRow, State } from '../state/model.ts'
import { anyShop, shopOfSale } from '../state/shops.ts'
import { accountCustomerId, findAccount } from '../value/account.ts'
import type { EmailRequest } from './rows.ts'

/** Requests to send a document by e-mail. The shop server sends them, and keeps their status up to date. */

const ADDRESS_PATTERN = /^[^\s@<>,;]+@[^\s@<>,;]+\.[^\s@<>,;]+$/
const ADDRESS_LENGTH = { min: 6, max: 254 }

/** Accepts a single bare address, without a display name. */
export const isEmailAddress = (text: string): boolean =>
  text.length >= ADDRESS_LENGTH.min && text.length <= ADDRESS_LENGTH.max && ADDRESS_PATTERN.test(text)

function assertEmailAddress(value: unknown, path: string): string {
  const address = assertString(value, path, ADDRESS_LENGTH)
  if (!isEmailAddress(address)) fail('INVALID_EMAIL', 'A single valid email address is required')
  return address
}

type Subject = Pick<EmailRequest, 'kind' | 'saleId' | 'accountId' | 'period'>

function queueEmail(state: State, command: Command, subject: Subject, to: string): void {
  state.receiptRequests ??= []
  state.receiptRequests.push({ id: command.id, ...subject, to, status: 'queued', ...traceOf(command) })
}

interface ReceiptEmail {
  saleId: string
  to: string
}

/** `receipt.email`: queues a receipt for the shop server to send. */
function receiptEmail(state: State, command: Command<ReceiptEmail>): void {
  const data = allowKeys(command.data, ['saleId', 'to'], 'data')
  const saleId = assertId(data.saleId, 'data.saleId')
  if (!rowById(state.sales, saleId)) fail('UNKNOWN_SALE', 'Receipt not found')
  queueEmail(state, command, { saleId }, assertEmailAddress(data.to, 'data.to'))
}

/** Accepts a day or an instant; null leaves that end of the period open. */
function parsePeriodEnd(value: unknown, path: string): string | null {
  if (value === undefined || value === null || value === '') return null
  const text = assertString(value, path, { min: 4, max: 40 })
  if (isDayString(text)) return text
  try {
    return assertISODate(text, path)
  } catch {
    return fail('INVALID_PERIOD', 'The statement period is invalid')
  }
}

interface StatementEmail {
  accountId: string
  from?: string | null
  to?: string | null
  recipient: string
}

/** `statement.email`: queues an account's statement for the shop server to send. */
function statementEmail(state: State, command: Command<StatementEmail>): void {
  const data = allowKeys(command.data, ['accountId', 'from', 'to', 'recipient'], 'data')
  const accountId = assertId(data.accountId, 'data.accountId')
  if (!findAccount(state, accountId)) fail('UNKNOWN_ACCOUNT', 'Account not found')
  const period = { from: parsePeriodEnd(data.from, 'data.from'), to: parsePeriodEnd(data.to, 'data.to') }
  queueEmail(
    state,
    command,
    { kind: 'statement', accountId, period },
    assertEmailAddress(data.recipient, 'data.recipient'),
  )
}

export const MAIL_ACTOR = 'server:mail'

interface EmailOutcome {
  id: string
  status: EmailRequest['status']
}

function updateEmailStatus(state: State, command: Command<EmailOutcome>): void {
  const data = allowKeys(command.data, ['id', 'status'], 'data')
  const status = assertEnum(data.status, ['handed_off', 'failed'], 'data.status')
  if (command.actor !== MAIL_ACTOR) fail('SERVER_COMMAND', 'email.outcome is emitted by the server only')
  const row = rowById(state.receiptRequests, assertId(data.id, 'data.id', { command: true }))
  if (row) replaceRow(state.receiptRequests, row, { ...row, status })
}

const normalizeAddress = (value: unknown) => (typeof value === 'string' ? value.trim().toLowerCase() : '')

/**
 * On a shop's till, only managers may send a customer's documents to another address than the customer's own, or to any
 * if the customer has none. For others, returns the reason to refuse.
 */
function refuseOtherAddress(command: SentCommand, customerId: unknown, to: unknown) {
  if (!command.bound || runsShop(command.base)) return null
  const customer = findById(rowsOf<Customer>(command.state, 'customers'), customerId)
  if (!customer) return null
  const email = normalizeAddress(customer.email)
  return email && email === normalizeAddress(to) ? null : 'receiptAddress'
}

const refuseOtherReceiptAddress: AccessRule = (command) => {
  const { data, state } = command
  const sale = rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)
  // Third-party servers compare the address with that of the sale's first customer.
  const saleCustomers = state.thirdParty ? [] : rowsOf<SaleCustomerRow>(state, 'saleCustomers')
  return refuseOtherAddress(command, saleCustomerOf({ saleCustomers }, sale).customerId, data.to)
}

const refuseOtherStatementAddress: AccessRule = (command) => {
  const { accountId, recipient } = command.data
  // Customers have an account even if none was opened.
  const account = findById(rowsOf<OpaqueRow>(command.state, 'accounts'), accountId)
  return refuseOtherAddress(command, accountCustomerId(accountId) ?? account?.customerId, recipient)
}

export const EMAIL_COMMANDS = {
  'email.outcome': { run: updateEmailStatus, needs: null, only: 'server', shops: anyShop },
  'receipt.email': {
    run: receiptEmail,
    needs: 'receipt.send',
    cashier: 'self',
    shops: shopOfSale,
    refuses: refuseOtherReceiptAddress,
  },
  'statement.email': {
    run: statementEmail,
    needs: 'account.settle',
    cashier: 'self',
    shops: anyShop,
    refuses: refuseOtherStatementAddress,
  },
} satisfies CommandTable
