import type { AccountStatement } from '../../shared/accounts/statement.ts'
import { toCSV } from '../../shared/core/csv.ts'
import { dayOf } from '../app/page-memory.ts'
import { t } from '../i18n.ts'
import { lineDetail, lineTitle } from './account-words.ts'

const HEAD = [
  'common.date',
  'common.type',
  'accounts.for',
  'statement.dueBy',
  'common.amount',
  'accounts.balance',
] as const

/** The statement as a table: a bookkeeper finds each room and receipt in it, and adds up the amounts. */
export const statementFile = ({ lines }: Pick<AccountStatement, 'lines'>, money: (amount: number) => string): string =>
  toCSV([
    HEAD.map((key) => t(key)),
    ...lines.map((line) => {
      const due = line.dueAt && line.amount > 0 ? dayOf(line.dueAt) : ''
      return [dayOf(line.at), lineTitle(line), lineDetail(line, money), due, line.amount, line.balance]
    }),
  ])
