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
import type { ReceiptRow } from '../receipts/rows.ts'
import { rowsOf } from '../schemas/fields.ts'
import type { Customer } from '../schemas/people.ts'
import { runsShop } from '../schemas/role-rights.ts'
import { type Command, traceOf } from '../state/command.ts'
import type { AccessRule, CommandTable, Sending } from '../state/command-table.ts'
import type { OpaqueRow, State } from '../state/model.ts'
import { anyShop, ofSale } from '../state/shops.ts'
import { accountCustomerId, findAccount } from '../value/account.ts'
import type { EmailRequest } from './rows.ts'

/** Requests to send a document by e-mail. The shop server sends them, and keeps their status up to date. */

const ADDRESS = /^[^\s@<>,;]+@[^\s@<>,;]+\.[^\s@<>,;]+$/
const LENGTH = { min: 6, max: 254 }

/** One bare address: no name around it, and no list. */
export const isAddress = (text: string): boolean =>
  text.length >= LENGTH.min && text.length <= LENGTH.max && ADDRESS.test(text)

function oneAddress(value: unknown, path: string): string {
  const address = assertString(value, path, LENGTH)
  if (!isAddress(address)) fail('INVALID_EMAIL', 'A single valid email address is required')
  return address
}

type Subject = Pick<EmailRequest, 'kind' | 'saleId' | 'accountId' | 'period'>

function queue(state: State, command: Command, subject: Subject, to: string): void {
  state.receiptRequests ??= []
  state.receiptRequests.push({ id: command.id, ...subject, to, status: 'queued', ...traceOf(command) })
}

interface ReceiptEmail {
  saleId: string
  to: string
}

function receiptEmail(state: State, command: Command<ReceiptEmail>): void {
  const data = allowKeys(command.data, ['saleId', 'to'], 'data')
  const saleId = assertId(data.saleId, 'data.saleId')
  if (!rowById(state.sales, saleId)) fail('UNKNOWN_SALE', 'Receipt not found')
  queue(state, command, { saleId }, oneAddress(data.to, 'data.to'))
}

/** One end of a statement's period: a day or an instant; null leaves it open. */
function periodEnd(value: unknown, path: string): string | null {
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

function statementEmail(state: State, command: Command<StatementEmail>): void {
  const data = allowKeys(command.data, ['accountId', 'from', 'to', 'recipient'], 'data')
  const accountId = assertId(data.accountId, 'data.accountId')
  if (!findAccount(state, accountId)) fail('UNKNOWN_ACCOUNT', 'Account not found')
  const period = { from: periodEnd(data.from, 'data.from'), to: periodEnd(data.to, 'data.to') }
  queue(state, command, { kind: 'statement', accountId, period }, oneAddress(data.recipient, 'data.recipient'))
}

export const MAIL_ACTOR = 'server:mail'

interface EmailOutcome {
  id: string
  status: EmailRequest['status']
}

/** The server tells what became of a request. */
function emailOutcome(state: State, command: Command<EmailOutcome>): void {
  const data = allowKeys(command.data, ['id', 'status'], 'data')
  const status = assertEnum(data.status, ['handed_off', 'failed'], 'data.status')
  if (command.actor !== MAIL_ACTOR) fail('SERVER_COMMAND', 'email.outcome is emitted by the server only')
  const row = rowById(state.receiptRequests, assertId(data.id, 'data.id', { command: true }))
  if (row) replaceRow(state.receiptRequests, row, { ...row, status })
}

const address = (value: unknown) => (typeof value === 'string' ? value.trim().toLowerCase() : '')

/** From a shop's till, what concerns a named customer goes to that customer's own address only. */
function toOtherAddress(sending: Sending, customerId: unknown, to: unknown) {
  if (!sending.bound || runsShop(sending.base)) return null
  const customer = findById(rowsOf<Customer>(sending.state, 'customers'), customerId)
  if (!customer) return null
  const email = address(customer.email)
  return email && email === address(to) ? null : 'receiptAddress'
}

export const receiptToOtherAddress: AccessRule = (sending) => {
  const { data, state } = sending
  return toOtherAddress(sending, rowById(rowsOf<ReceiptRow>(state, 'sales'), data.saleId)?.customerId, data.to)
}

export const statementToOtherAddress: AccessRule = (sending) => {
  const { accountId, recipient } = sending.data
  // Every customer has an account, also without opening one.
  const opened = findById(rowsOf<OpaqueRow>(sending.state, 'accounts'), accountId)
  return toOtherAddress(sending, accountCustomerId(accountId) ?? opened?.customerId, recipient)
}

export const EMAIL_COMMANDS = {
  'email.outcome': { run: emailOutcome, needs: null, only: 'server', shops: anyShop },
  'receipt.email': {
    run: receiptEmail,
    needs: 'receipt.send',
    cashier: 'self',
    shops: ofSale,
    refuses: receiptToOtherAddress,
  },
  'statement.email': {
    run: statementEmail,
    needs: 'account.settle',
    cashier: 'self',
    shops: anyShop,
    refuses: statementToOtherAddress,
  },
} satisfies CommandTable
