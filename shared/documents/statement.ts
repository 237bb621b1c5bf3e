import {
  type AccountStatement,
  accountStatement,
  type StatementLine,
  statementBetween,
  statementSinceSettled,
} from '../accounts/statement.ts'
import { findById } from '../core/validate.ts'
import type { Settings } from '../schemas/settings.ts'
import type { State } from '../state/model.ts'
import { accountTitle } from '../value/describe-move.ts'
import { headerBlock, ofShop, paramsBlock, RENDER_VERSION } from './presentation.ts'
import type { PaperWords } from './words.ts'

/** What somebody owes, line by line: read by them, on paper and in messages. */

interface StatementOptions {
  /** Nobody chose: it starts where nothing was owed. */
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
  const whole = read ?? accountStatement(state, accountId, { to, at })
  const part = from === null ? statementSinceSettled(whole) : statementBetween(whole, from, to)
  const { account, opening, closing, lines, dues, pockets } = part
  const { kind, label, customerId } = account
  // Nobody is told a day that this copy doesn't know.
  const firstDue = dues.some((row) => row.leftOut) ? null : (dues.map((row) => row.dueAt).sort()[0] ?? null)
  // Whoever owes one shop alone turns to that one.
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
      from: part.from,
      to,
      at: at ?? to,
    },
    header: headerBlock(shops.size === 1 ? ofShop({ ...state, settings }, shop).settings : settings),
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

/** Its last lines, with what was owed before them. */
export function lastLines(model: StatementDocument, count: number): StatementDocument {
  const lines = count ? model.lines.slice(-count) : []
  const [first] = lines
  const opening = first ? first.balance - first.amount : model.closing
  return { ...model, lines, opening, refs: { ...model.refs, from: first?.at ?? model.refs.from } }
}

const NAMED = ['charge', 'refund', 'settlement', 'transfer', 'carry', 'writeoff'] as const
type StatementWords = Pick<PaperWords, 't' | 'money' | 'date'>

type TitledLine = Pick<StatementLine, 'kind' | 'about'> & { number?: string | null; amount?: number }

/** What happened, and on which receipt. An excursion that was put on the bill is a charge like any other. */
export function lineTitle({ kind, number, about, amount = 0 }: TitledLine, t: PaperWords['t']): string {
  const undone = amount > 0 && ((kind === 'settlement' && 'takenBack') || (kind === 'writeoff' && 'notLost'))
  const named = about?.earlier ? 'earlier' : undone || (NAMED.find((one) => one === kind) ?? 'charge')
  return [t(`accounts.line.${named}`), number || about?.number].filter(Boolean).join(' ')
}

/** Whom it concerns, and what it is for. */
export function lineDetail(
  { about: { from, to, what, partOf } = {} }: Pick<StatementLine, 'about'>,
  t: PaperWords['t'],
  money: (amount: number) => string,
): string {
  const other = from ? t('accounts.line.from', { name: from }) : to && t('accounts.line.to', { name: to })
  return [other, what, partOf && t('accounts.line.partOf', { amount: money(partOf) })].filter(Boolean).join(' · ')
}

const NARROW_ROLL = 58
const COLUMNS = { narrow: 32, wide: 48 }

/** The value ends the line; it is never cut. In a message it follows the label. */
function labelled(label: string, value: string, width: number): string {
  if (!width) return label ? `${label}: ${value}` : value
  const room = Math.max(0, width - value.length - 1)
  return `${label.slice(0, room).padEnd(room)} ${value}`
}

/** A text under its line, broken between words where the paper ends. */
function indented(text: string, width: number): string[] {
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
  const { header, refs, params, opening, closing, dueAt, pockets } = model
  const columns = width ?? (params.paperWidth === NARROW_ROLL ? COLUMNS.narrow : COLUMNS.wide)
  const rule = '-'.repeat(columns)
  const row = (label: string, amount: number) => labelled(label, money(amount), columns)
  const period = { from: refs.from ? date(refs.from) : '…', to: date(refs.to ?? refs.at) }
  const lines = model.lines.flatMap((line) => {
    const what = `${date(line.at)} ${lineTitle(line, t)}`
    const whole = [what, line.storeName].filter(Boolean).join(' · ')
    // On a narrow roll the shop stands below.
    const fitsShop = !columns || whole.length <= columns
    const detail = [!fitsShop && line.storeName, lineDetail(line, t, money)].filter(Boolean).join(' · ')
    const about = indented(detail, columns)
    // The amount ends the last of them where there is room.
    const last = about.at(-1) ?? ''
    const fits = !columns || last.length + money(line.amount).length < columns
    const end = fits ? [row(last, line.amount)] : [last, row('', line.amount)]
    return [fitsShop ? whole : what, ...about.slice(0, -1), ...end]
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
    dueAt && closing > 0 && labelled(t('statement.dueBy'), date(dueAt), columns),
    pockets.deposit !== 0 && row(t('statement.deposit'), pockets.deposit),
    pockets.guarantee !== 0 && row(t('statement.guarantee'), pockets.guarantee),
    model.texts.footer,
  ]
  return `${rows.filter(Boolean).join('\n')}\n`
}
