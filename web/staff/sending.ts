/*
 * Turns a filled-in staff sheet into one typed command, or throws an error with translated text
 * when a rule fails. actualLines turns what was typed into numeric lines, checkLines applies the
 * rules that several kinds of sheet share, and sheetCommand switches on the kind and adds that
 * kind's own checks and data. inParts then cuts a long count into several data objects.
 * sheetCommand doesn't call checkLines, so a caller that wants those rules has to run it
 * separately. No state is kept between calls, and the sheet isn't modified.
 */
import { findById, MAX_LINES } from '../../shared/core/validate.ts'
import type { CommandData } from '../../shared/engine/commands.ts'
import { ORIGINS } from '../../shared/staff/deliveries.ts'
import { isOpenTask } from '../../shared/staff/waiting.ts'
import type { State } from '../../shared/state/model.ts'
import { clampCountTime } from '../../shared/stock/last-count.ts'
import { t } from '../i18n.ts'
import { MAIN, type PhotoBuckets, type Proofs, type TypedProblem } from './proofs.ts'
import type { SheetMeta } from './sheet-kinds.ts'
import { keyOf, type SheetLine } from './sheet-lines.ts'
import { policyOf, type SheetKind } from './words.ts'

/** What a sheet sends, after what can be judged on the spot. The engine judges all of it again. */

interface FilledLine {
  itemId: string
  variantId?: string
  quantity: number
  countedAt?: string
}

export interface FilledSheet {
  kind: SheetKind
  meta: SheetMeta
  storeId: string
  /** The named fields of the sheet, without spaces around them. */
  fields: Readonly<Record<string, string>>
  lines: FilledLine[]
  photos: PhotoBuckets
  problems: readonly TypedProblem[]
}

type Refusal = Parameters<typeof t>[0]
/**
 * Takes any value, so a length can be passed directly and 0 counts as a failure. The asserts
 * signature also narrows types: after the check on rule in stockop, rule.reason compiles without a
 * null test.
 */
function check(holds: unknown, key: Refusal): asserts holds {
  if (!holds) throw new Error(t(key))
}

export const isReceiving = (kind: SheetKind): boolean => kind === 'delivery' || kind === 'transfer-receive'

/** What somebody counted; a line left empty is no zero, and is not sent. */
export function actualLines(kind: SheetKind, lines: readonly SheetLine[], now: string): FilledLine[] {
  // The filter runs on the typed text, before Number. '0' is a non-empty string and stays as
  // quantity 0, while '' is dropped.
  return lines
    .filter(({ actual }) => actual)
    .map(({ itemId, variantId, actual, countedAt }) => ({
      itemId,
      ...(variantId && { variantId }),
      quantity: Number(actual),
      ...(kind === 'count' && countedAt && { countedAt: clampCountTime(countedAt, now) }),
    }))
}

export function checkLines({ kind, lines, problems }: FilledSheet): void {
  const needsLines = kind !== 'task' && kind !== 'transfer-approve'
  // A delivery or received transfer may have no lines if it reports a problem, for example when
  // nothing usable arrived. Other kinds that need lines are refused when empty.
  check(!needsLines || lines.length || (isReceiving(kind) && problems.length), 'staff.err.atLeastOne')
  check(
    lines.every(({ quantity }) => Number.isFinite(quantity) && quantity >= 0),
    'staff.err.nonNegative',
  )
  // Two lines with the same key give a set of size 1 against a length of 2, so the sheet is
  // refused rather than summed.
  check(new Set(lines.map(keyOf)).size === lines.length, 'staff.err.duplicateLine')
}

/**
 * Copies the named fields that have a value. An empty or absent field leaves its key out
 * altogether, so the command never holds an empty string from here.
 */
const given = <const Name extends string>(
  fields: Readonly<Record<string, string>>,
  ...names: Name[]
): Partial<Record<Name, string>> =>
  Object.fromEntries(names.flatMap((name) => (fields[name] ? [[name, fields[name]]] : []))) as Partial<
    Record<Name, string>
  >

function count({ meta, fields, lines, photos }: FilledSheet, state: State) {
  const { session } = meta
  // A session may point to its task through taskId; otherwise its own id is tried. The session id
  // is sent either way, but taskId only if the task is found and still open.
  const task = session && findById(state.tasks, session.taskId || session.id)
  return {
    lines,
    ...(photos[MAIN]?.length && { photos: photos[MAIN] }),
    ...given(fields, 'area'),
    ...(session && { sessionId: session.id, ...(task && isOpenTask(task) && { taskId: task.id }) }),
  }
}

function delivery({ meta, fields, lines }: FilledSheet) {
  // An expected delivery is identified by its id alone, so origin and supplier fields on the sheet
  // are ignored. A free one carries them, with origin null when the field matches no entry of
  // ORIGINS.
  const { expected } = meta
  const source = expected
    ? { source: 'expected' as const, expectedId: expected.id }
    : {
        source: 'free' as const,
        origin: ORIGINS.find((origin) => origin === fields.origin) ?? null,
        ...given(fields, 'supplierId', 'supplierName'),
      }
  return { lines, ...source, ...given(fields, 'reference') }
}

function stockop({ fields, lines, photos }: FilledSheet, proofs: Pick<Proofs, 'stockOpRule'>) {
  const rule = proofs.stockOpRule(fields.opType ?? '')
  check(rule, 'staff.err.chooseOpType')
  // Stricter than checkLines, which lets 0 through: one zero line refuses the whole operation.
  check(
    lines.every(({ quantity }) => quantity > 0),
    'staff.err.removedAboveZero',
  )
  // Each policy is used twice: 'required' refuses a missing value here, and 'hidden' keeps a value
  // out of the result below even if the sheet still holds one.
  const [reason, note, photo] = [policyOf(rule.reason), policyOf(rule.note), policyOf(rule.photo)]
  check(reason !== 'required' || fields.reason, 'staff.err.reasonRequired')
  check(note !== 'required' || fields.note, 'staff.err.noteRequired')
  check(photo !== 'required' || photos[MAIN]?.length, 'staff.err.photoRequired')
  return {
    opType: rule.code,
    lines,
    ...(reason !== 'hidden' && given(fields, 'reason')),
    ...(note !== 'hidden' && given(fields, 'note')),
    ...(photo !== 'hidden' && photos[MAIN]?.length && { photos: photos[MAIN] }),
  }
}

/** Only what the manager changed travels, so that no till learns how much was asked for from what it sends. */
function approval({ meta, fields, lines }: FilledSheet) {
  const { transfer, hidden, revealed } = meta
  // With hidden set and no revealed map, no lines are sent. With neither, all lines are.
  let changed = hidden ? [] : lines
  if (revealed) {
    check(
      lines.every((line) => line.quantity <= (revealed.get(keyOf(line)) ?? Number.POSITIVE_INFINITY)),
      'staff.err.approvalAboveRequest',
    )
    // Lines overwrite the revealed quantities, and items without a line keep theirs. With 12 and 3
    // revealed and a single line of 0 for the first, the map holds 0 and 3, so the approval
    // passes.
    const approved = new Map([...revealed, ...lines.map((line) => [keyOf(line), line.quantity] as const)])
    check(
      [...approved.values()].some((quantity) => quantity > 0),
      'staff.err.approvePositive',
    )
    changed = lines.filter((line) => line.quantity !== revealed.get(keyOf(line)))
  }
  return { id: transfer?.id ?? '', ...(changed.length && { lines: changed }), ...given(fields, 'note') }
}

function checkReceiving({ photos, problems }: FilledSheet, state: State, proofs: Pick<Proofs, 'problemPolicy'>): void {
  // Only an explicit false lifts the photo rule. A missing config or setting still demands a
  // photo.
  check(state.staffConfig?.receptionPhotoRequired === false || photos[MAIN]?.length, 'staff.err.receptionPhoto')
  check(
    problems.every((problem) => problem.photos.length || proofs.problemPolicy(problem.type) !== 'required'),
    'staff.err.issuePhoto',
  )
}

/**
 * Note and quantity are text, and blank ones are left out. A quantity of '0' is kept and becomes
 * the number 0.
 */
const cleaned = ({ id, type, note, quantity, photos }: TypedProblem) => ({
  id,
  type,
  photos,
  ...(note.trim() && { note: note.trim() }),
  ...(quantity.trim() && { quantity: Number(quantity) }),
})

type StaffCommand =
  | 'staff.count.submit'
  | 'staff.delivery.submit'
  | 'staff.stockop.submit'
  | `staff.transfer.${'request' | 'approve' | 'ship' | 'receive'}`
  | 'staff.task.complete'

/**
 * Makes a union with one member per command name, so each type is tied to its own data and
 * switching on type narrows both.
 */
type Sending = { [T in StaffCommand]: { type: T; data: CommandData<T> } }[StaffCommand]

/** The one command that a sheet ends in. */
export function sheetCommand(sheet: FilledSheet, state: State, proofs: Proofs): Sending {
  const { kind, meta, storeId, fields, lines, photos, problems } = sheet
  const main = photos[MAIN] ?? []
  const common = { storeId, ...given(fields, 'note') }
  // When there are no photos this is false, and spreading false adds no key. received below
  // differs: it keeps photos even as an empty array.
  const shown = main.length > 0 && { photos: main }
  const transferId = meta.transfer?.id ?? ''
  if (isReceiving(kind)) checkReceiving(sheet, state, proofs)
  const received = { photos: main, anomalies: problems.map(cleaned) }
  switch (kind) {
    case 'count':
      return { type: 'staff.count.submit', data: { ...common, ...count(sheet, state) } }
    case 'delivery':
      return { type: 'staff.delivery.submit', data: { ...common, ...delivery(sheet), ...received } }
    case 'stockop':
      // Passes storeId instead of common, because common already holds the note and would send it
      // even where the rule hides it.
      return { type: 'staff.stockop.submit', data: { storeId, ...stockop(sheet, proofs) } }
    case 'transfer-request':
      check(
        lines.every(({ quantity }) => quantity > 0),
        'staff.err.wantedAboveZero',
      )
      return {
        type: 'staff.transfer.request',
        data: { ...common, sourceStoreId: fields.sourceStoreId ?? '', lines, ...shown },
      }
    case 'transfer-approve':
      return { type: 'staff.transfer.approve', data: approval(sheet) }
    case 'transfer-ship':
      // One line above 0 is enough, so a line that ships nothing can stay at 0. An empty list
      // fails too.
      check(
        lines.some(({ quantity }) => quantity > 0),
        'staff.err.shipAtLeastOne',
      )
      return { type: 'staff.transfer.ship', data: { ...common, id: transferId, lines, ...shown } }
    case 'transfer-receive':
      return { type: 'staff.transfer.receive', data: { ...common, id: transferId, lines, ...received } }
    case 'task':
      return { type: 'staff.task.complete', data: { ...common, id: meta.task?.id ?? '', ...shown } }
  }
}

/** A whole warehouse takes more lines than one paper holds. Its parts add nothing twice: each item is in one of them. */
export function inParts({ type, data }: Sending): Array<Sending['data']> {
  if (type !== 'staff.count.submit' || data.lines.length <= MAX_LINES) return [data]
  const { photos, lines, ...rest } = data
  // The last slice may be shorter. Photos go with the first part only, while the other fields,
  // such as the session id, are repeated in each.
  return Array.from({ length: Math.ceil(lines.length / MAX_LINES) }, (_, index) => ({
    ...rest,
    ...(index === 0 && photos !== undefined && { photos }),
    lines: lines.slice(index * MAX_LINES, (index + 1) * MAX_LINES),
  }))
}
