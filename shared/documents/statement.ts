import {
  type AccountStatement,
  accountStatement,
  type StatementLine,
  statementBetween,
  statementSinceSettled,
} from '../accounts/statement.ts'
import { sum } from '../core/money.ts'
import { findById } from '../core/validate.ts'
import type { Settings } from '../schemas/settings.ts'
import type { State } from '../state/model.ts'
import { accountTitle } from '../value/describe-move.ts'
import { headerBlock, paramsBlock, RENDER_VERSION, withShopDetails } from './presentation.ts'
import type { PaperWords } from './words.ts'

/** Account statements for debtors, on paper and in messages. */

interface StatementOptions {
  /** Null starts the statement where nothing was owed. */
  from?: string | null
  to?: string | null
  /** The time for which due amounts are computed. */
  at?: string | null
  settings?: Partial<Settings>
  /** The shop server's statement, which may know more than this device. */
  serverStatement?: AccountStatement
}

export function statementModel(
  state: State,
  accountId: string,
  { from = null, to = null, at = null, settings = state.settings, serverStatement }: StatementOptions = {},
) {
  const fullStatement = serverStatement ?? accountStatement(state, accountId, { to, at })
  const statement = from === null ? statementSinceSettled(fullStatement) : statementBetween(fullStatement, from, to)
  const { account, opening, closing, lines, dues, pockets } = statement
  const { kind, label, customerId } = account
  // Null if the due date of a charge isn't known here.
  const firstDue = dues.some((row) => row.leftOut) ? null : (dues.map((row) => row.dueAt).sort()[0] ?? null)
  const unpaid = sum(dues, (row) => row.remaining)
  // If all lines are from one shop, the statement has its address.
  const shops = new Set(lines.map((line) => line.storeId))
  const [shop] = shops
  return {
    type: 'statement' as const,
    renderVersion: RENDER_VERSION,
    language: settings.receiptLanguage ?? '',
    params: paramsBlock(settings),
    refs: {
      accountId,
      kind,
      label: accountTitle(state, accountId) || label || accountId,
      customerId,
      from: statement.from,
      to,
      at: at ?? to,
    },
    header: headerBlock(shops.size === 1 ? withShopDetails({ ...state, settings }, shop).settings : settings),
    opening,
    closing,
    /** What is left of it now, if some was paid after the period. */
    ...(to !== null && at !== null && to < at && unpaid < closing && { left: unpaid }),
    dueAt: firstDue,
    overdue: dues.some((row) => row.overdueDays > 0),
    lines: lines.map((line) => ({
      at: line.at,
      kind: line.kind,
      number: line.number ?? '',
      storeName: findById(state.stores, line.storeId)?.name ?? '',
      amount: line.amount,
      balance: line.balance,
      ...(line.about && { about: line.about }),
    })),
    dues: dues.map(({ saleId, number, remaining, dueAt, overdueDays }) => {
      return { saleId, number, remaining, dueAt, overdueDays }
    }),
    pockets: { deposit: pockets.deposit, guarantee: pockets.guarantee },
    texts: { footer: settings.receiptFooter ?? '' },
  }
}

export type StatementDocument = ReturnType<typeof statementModel>

/** Shortens a statement to its last lines. It opens with the balance before them. */
export function withLastLines(model: StatementDocument, count: number): StatementDocument {
  const lines = count ? model.lines.slice(-count) : []
  const [first] = lines
  const opening = first ? first.balance - first.amount : model.closing
  return { ...model, lines, opening, refs: { ...model.refs, from: first?.at ?? model.refs.from } }
}

const TITLED_KINDS = ['charge', 'refund', 'settlement', 'transfer', 'carry', 'writeoff'] as const
type StatementWords = Pick<PaperWords, 't' | 'money' | 'date'>

type TitledLine = Pick<StatementLine, 'kind' | 'about'> & { number?: string | null; amount?: number }

/** The kind of the entry and its receipt number. Kinds without a title, such as excursions, are charges. */
export function lineTitle({ kind, number, about, amount = 0 }: TitledLine, t: PaperWords['t']): string {
  const reversalKey = amount > 0 && ((kind === 'settlement' && 'takenBack') || (kind === 'writeoff' && 'notLost'))
  const titleKey = about?.earlier
    ? 'earlier'
    : reversalKey || (TITLED_KINDS.find((titled) => titled === kind) ?? 'charge')
  return [t(`accounts.line.${titleKey}`), number || about?.number].filter(Boolean).join(' ')
}

/** The other account of a transfer, and what the entry is for. */
export function lineDetail(
  { about: { from, to, what, partOf } = {} }: Pick<StatementLine, 'about'>,
  t: PaperWords['t'],
  money: (amount: number) => string,
): string {
  const accountText = from ? t('accounts.line.from', { name: from }) : to && t('accounts.line.to', { name: to })
  return [accountText, what, partOf && t('accounts.line.partOf', { amount: money(partOf) })].filter(Boolean).join(' · ')
}

const NARROW_PAPER_MM = 58
const COLUMNS = { narrow: 32, wide: 48 }

/**
 * Aligns the value to the right, and cuts only the label. With a width of 0, for messages, the value follows the label.
 */
function alignedRow(label: string, value: string, width: number): string {
  if (!width) return label ? `${label}: ${value}` : value
  const room = Math.max(0, width - value.length - 1)
  return `${label.slice(0, room).padEnd(room)} ${value}`
}

/** Wraps a text between words, indented below its line. */
function indentedLines(text: string, width: number): string[] {
  if (!text || !width) return [text]
  const lines: string[] = []
  let line = ' '
  for (const word of text.split(' ')) {
    if (line.trim() && line.length + word.length >= width) {
      lines.push(line)
      line = ' '
    }
    line += ` ${word}`
  }
  return [...lines, line]
}

/** The statement as text: in the columns of the shop's paper, or without any for a message. */
export function statementText(
  model: StatementDocument,
  { t, money, date, width }: StatementWords & { width?: number | undefined },
): string {
  const { header, refs, params, opening, closing, left, dueAt, pockets } = model
  const columns = width ?? (params.paperWidth === NARROW_PAPER_MM ? COLUMNS.narrow : COLUMNS.wide)
  const rule = '-'.repeat(columns)
  const row = (label: string, amount: number) => alignedRow(label, money(amount), columns)
  const period = { from: refs.from ? date(refs.from) : '…', to: date(refs.to ?? refs.at) }
  const lines = model.lines.flatMap((line) => {
    const title = `${date(line.at)} ${lineTitle(line, t)}`
    const titleWithShop = [title, line.storeName].filter(Boolean).join(' · ')
    // If the shop doesn't fit on the line, it goes below.
    const fitsShop = !columns || titleWithShop.length <= columns
    const detail = [!fitsShop && line.storeName, lineDetail(line, t, money)].filter(Boolean).join(' · ')
    const detailLines = indentedLines(detail, columns)
    // The amount is on the last line if there is room.
    const lastDetail = detailLines.at(-1) ?? ''
    const fitsAmount = !columns || lastDetail.length + money(line.amount).length < columns
    const amountLines = fitsAmount ? [row(lastDetail, line.amount)] : [lastDetail, row('', line.amount)]
    return [fitsShop ? titleWithShop : title, ...detailLines.slice(0, -1), ...amountLines]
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
    left !== undefined && row(t('statement.left', { date: date(refs.at) }), left),
    dueAt && closing > 0 && alignedRow(t('statement.dueBy'), date(dueAt), columns),
    pockets.deposit !== 0 && row(t('statement.deposit'), pockets.deposit),
    pockets.guarantee !== 0 && row(t('statement.guarantee'), pockets.guarantee),
    model.texts.footer,
  ]
  return `${rows.filter(Boolean).join('\n')}\n`
}
