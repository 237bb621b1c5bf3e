import { type AccountStatement, accountStatement } from '../accounts/statement.ts'
import { findById } from '../core/validate.ts'
import type { Settings } from '../schemas/settings.ts'
import type { State } from '../state/model.ts'
import { headerBlock, paramsBlock, RENDER_VERSION } from './presentation.ts'

/** What somebody owes, line by line: read by them, on paper and in messages. */

export interface StatementOptions {
  from?: string | null
  to?: string | null
  /** When its dues are read. */
  at?: string | null
  settings?: Partial<Settings>
  /** The account as somebody else read it, who knows more of it. */
  read?: AccountStatement
}

export function statementModel(
  state: State,
  accountId: string,
  { from = null, to = null, at = null, settings = state.settings, read }: StatementOptions = {},
) {
  const { account, opening, closing, lines, dues, pockets } =
    read ?? accountStatement(state, accountId, { from, to, at })
  const { kind, label, customerId } = account
  // Nobody is told a day that this copy doesn't know.
  const firstDue = dues.some((row) => row.leftOut) ? null : (dues.map((row) => row.dueAt).sort()[0] ?? null)
  return {
    type: 'statement' as const,
    renderVersion: RENDER_VERSION,
    language: settings.receiptLanguage ?? '',
    params: paramsBlock(settings),
    refs: { accountId, kind, label: label || accountId, customerId, from, to, at: at ?? to },
    header: headerBlock(settings),
    opening,
    closing,
    dueAt: firstDue,
    overdue: dues.some((row) => row.overdueDays > 0),
    lines: lines.map((line) => ({
      at: line.at,
      kind: line.kind,
      number: line.number ?? '',
      storeName: findById(state.stores, line.storeId)?.name ?? '',
      amount: line.amount,
      balance: line.balance,
    })),
    dues: dues.map(({ saleId, number, remaining, dueAt, overdueDays }) => {
      return { saleId, number, remaining, dueAt, overdueDays }
    }),
    pockets: { deposit: pockets.deposit, guarantee: pockets.guarantee },
    texts: { footer: settings.receiptFooter ?? '' },
  }
}

export type StatementDocument = ReturnType<typeof statementModel>

const NAMED = ['charge', 'refund', 'settlement', 'transfer', 'carry', 'writeoff'] as const
type NamedLine = (typeof NAMED)[number]
type LineKind = AccountStatement['lines'][number]['kind']

type StatementKey =
  | `accounts.line.${NamedLine}`
  | `statement.${'title' | 'period' | 'opening' | 'closing' | 'dueBy' | 'deposit' | 'guarantee'}`

export interface StatementWords {
  t(key: StatementKey, params?: Record<string, string | number>): string
  money(amount: number): string
  date(at: string | null | undefined): string
  /** Nobody owes by the minute. */
  day?(at: string): string
}

/** A charge from outside has no word of its own. */
export function lineName(kind: LineKind, t: (key: `accounts.line.${NamedLine}`) => string): string {
  const named = NAMED.find((one) => one === kind)
  return named ? t(`accounts.line.${named}`) : kind
}

const NARROW_ROLL = 58
const COLUMNS = { narrow: 32, wide: 48 }

/** The value ends the line; it is never cut. In a message it follows the label. */
function labelled(label: string, value: string, width: number): string {
  if (!width) return label ? `${label}: ${value}` : value
  const room = Math.max(0, width - value.length - 1)
  return `${label.slice(0, room).padEnd(room)} ${value}`
}

/** The statement as text: in the columns of the shop's paper, or without any for a message. */
export function statementText(
  model: StatementDocument,
  { t, money, date, day = date, width }: StatementWords & { width?: number | undefined },
): string {
  const { header, refs, params, opening, closing, dueAt, pockets } = model
  const columns = width ?? (params.paperWidth === NARROW_ROLL ? COLUMNS.narrow : COLUMNS.wide)
  const rule = '-'.repeat(columns)
  const row = (label: string, amount: number) => labelled(label, money(amount), columns)
  const period = { from: refs.from ? date(refs.from) : '…', to: date(refs.to ?? refs.at) }
  const lines = model.lines.flatMap((line) => {
    const what = [date(line.at), lineName(line.kind, t), line.number].filter(Boolean).join(' ')
    return [line.storeName ? `${what} · ${line.storeName}` : what, row('', line.amount)]
  })
  const rows = [
    ...[header.businessName, header.address, header.phone, rule],
    t('statement.title', { label: refs.label }),
    (refs.from || refs.to) && t('statement.period', period),
    rule,
    opening !== 0 && row(t('statement.opening'), opening),
    ...lines,
    rule,
    row(t('statement.closing'), closing),
    dueAt && closing > 0 && labelled(t('statement.dueBy'), day(dueAt), columns),
    pockets.deposit !== 0 && row(t('statement.deposit'), pockets.deposit),
    pockets.guarantee !== 0 && row(t('statement.guarantee'), pockets.guarantee),
    model.texts.footer,
  ]
  return `${rows.filter(Boolean).join('\n')}\n`
}
