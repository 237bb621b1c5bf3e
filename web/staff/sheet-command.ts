/*
 * Builds the command that a staff sheet sends, and throws a translated error as soon as one of its
 * rules is broken. Typed lines pass through actualLines to become a FilledSheet's lines,
 * checkLines tests them in general, and sheetCommand adds the checks of the sheet's kind and
 * assembles the data. splitCount takes the finished command and returns one or more data objects
 * to send. checkLines and sheetCommand are independent calls: neither runs the other. All
 * functions work from their arguments alone and leave the sheet unchanged.
 */
import { findById, MAX_LINES } from '../../shared/core/validate.ts'
import type { CommandData } from '../../shared/engine/commands.ts'
import { DELIVERY_ORIGINS } from '../../shared/staff/deliveries.ts'
import { isOpenTask } from '../../shared/staff/open-work.ts'
import type { State } from '../../shared/state/model.ts'
import { clampCountTime } from '../../shared/stock/last-count.ts'
import { t } from '../i18n.ts'
import { MAIN_BUCKET, type PhotoBuckets, type Proofs, type TypedProblem } from './proofs.ts'
import type { SheetMeta } from './sheet-kinds.ts'
import { keyOf, type SheetLine } from './sheet-lines.ts'
import { policyOf, type SheetKind } from './words.ts'

/** Checks a sheet and builds its command. The engine checks everything again. */

interface FilledLine {
  itemId: string
  variantId?: string
  quantity: number
  /**
   * Filled in by actualLines for a count only, and only if the line has a time.
   */
  countedAt?: string
}

export interface FilledSheet {
  kind: SheetKind
  meta: SheetMeta
  storeId: string
  /** Values by field name, trimmed. */
  fields: Readonly<Record<string, string>>
  lines: FilledLine[]
  photos: PhotoBuckets
  problems: readonly TypedProblem[]
}

/**
 * Taken from the parameter of t, so the accepted keys follow whatever t accepts.
 */
type Refusal = Parameters<typeof t>[0]
function assertSheet(condition: unknown, key: Refusal): asserts condition {
  if (!condition) throw new Error(t(key))
}

export const isReceiving = (kind: SheetKind): boolean => kind === 'delivery' || kind === 'transfer-receive'

/** The lines with a quantity. An empty line isn't a zero, and isn't sent. */
export function actualLines(kind: SheetKind, lines: readonly SheetLine[], now: string): FilledLine[] {
  // Empty text is dropped before conversion, since Number('') would give 0 and report an uncounted
  // item as out of stock.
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
  // A task can be completed without lines, and an approval without changes has none to send.
  const needsLines = kind !== 'task' && kind !== 'transfer-approve'
  assertSheet(!needsLines || lines.length || (isReceiving(kind) && problems.length), 'staff.err.atLeastOne')
  // Number.isFinite turns away NaN, which is what Number gives for text that isn't a number. Zero
  // is allowed here; kinds that need more check it themselves.
  assertSheet(
    lines.every(({ quantity }) => Number.isFinite(quantity) && quantity >= 0),
    'staff.err.nonNegative',
  )
  assertSheet(new Set(lines.map(keyOf)).size === lines.length, 'staff.err.duplicateLine')
}

/**
 * The const type parameter keeps the literal names, so the result type lists exactly the requested
 * keys, each optional because empty fields are left out.
 */
const filledFields = <const Name extends string>(
  fields: Readonly<Record<string, string>>,
  ...names: Name[]
): Partial<Record<Name, string>> =>
  Object.fromEntries(names.flatMap((name) => (fields[name] ? [[name, fields[name]]] : []))) as Partial<
    Record<Name, string>
  >

function countData({ meta, fields, lines, photos }: FilledSheet, state: State) {
  const { session } = meta
  // Without a session, task is undefined and neither id is sent. A finished task is dropped as
  // well, but the count still keeps its sessionId.
  const task = session && findById(state.tasks, session.taskId || session.id)
  return {
    lines,
    ...(photos[MAIN_BUCKET]?.length && { photos: photos[MAIN_BUCKET] }),
    ...filledFields(fields, 'area'),
    ...(session && { sessionId: session.id, ...(task && isOpenTask(task) && { taskId: task.id }) }),
  }
}

function deliveryData({ meta, fields, lines }: FilledSheet) {
  const { expected } = meta
  const source = expected
    ? { source: 'expected' as const, expectedId: expected.id }
    : {
        source: 'free' as const,
        origin: DELIVERY_ORIGINS.find((origin) => origin === fields.origin) ?? null,
        ...filledFields(fields, 'supplierId', 'supplierName'),
      }
  return { lines, ...source, ...filledFields(fields, 'reference') }
}

function stockOpData({ fields, lines, photos }: FilledSheet, proofs: Pick<Proofs, 'stockOpRule'>) {
  // An operation type that stockOpRule doesn't find is refused before any policy is read. The
  // opType sent is the code of the rule.
  const rule = proofs.stockOpRule(fields.opType ?? '')
  assertSheet(rule, 'staff.err.chooseOpType')
  assertSheet(
    lines.every(({ quantity }) => quantity > 0),
    'staff.err.removedAboveZero',
  )
  const [reason, note, photo] = [policyOf(rule.reason), policyOf(rule.note), policyOf(rule.photo)]
  assertSheet(reason !== 'required' || fields.reason, 'staff.err.reasonRequired')
  assertSheet(note !== 'required' || fields.note, 'staff.err.noteRequired')
  assertSheet(photo !== 'required' || photos[MAIN_BUCKET]?.length, 'staff.err.photoRequired')
  // Hidden wins over what was entered: a reason typed before switching to a type that hides it
  // isn't sent. Optional values go along only if present.
  return {
    opType: rule.code,
    lines,
    ...(reason !== 'hidden' && filledFields(fields, 'reason')),
    ...(note !== 'hidden' && filledFields(fields, 'note')),
    ...(photo !== 'hidden' && photos[MAIN_BUCKET]?.length && { photos: photos[MAIN_BUCKET] }),
  }
}

/** Sends only the quantities that the manager changed, so that the till doesn't store how much was requested. */
function approvalData({ meta, fields, lines }: FilledSheet) {
  const { transfer, hidden, revealed } = meta
  let changed = hidden ? [] : lines
  if (revealed) {
    // The limit applies per line: with 12 requested, 12 passes and 13 is refused. A line whose key
    // isn't in revealed has no limit here.
    assertSheet(
      lines.every((line) => line.quantity <= (revealed.get(keyOf(line)) ?? Number.POSITIVE_INFINITY)),
      'staff.err.approvalAboveRequest',
    )
    // At least one quantity must stay above 0 over the whole transfer, not just among the lines on
    // the sheet. Requests of 12 and 3 with lines of 0 and 0 are refused.
    const approved = new Map([...revealed, ...lines.map((line) => [keyOf(line), line.quantity] as const)])
    assertSheet(
      [...approved.values()].some((quantity) => quantity > 0),
      'staff.err.approvePositive',
    )
    // With 12 and 3 revealed and lines of 8 and 3, only the 8 is sent. If nothing differs, the
    // lines key is left out. A line unknown to revealed counts as changed.
    changed = lines.filter((line) => line.quantity !== revealed.get(keyOf(line)))
  }
  return { id: transfer?.id ?? '', ...(changed.length && { lines: changed }), ...filledFields(fields, 'note') }
}

function checkReceiving({ photos, problems }: FilledSheet, state: State, proofs: Pick<Proofs, 'problemPolicy'>): void {
  assertSheet(
    state.staffConfig?.receptionPhotoRequired === false || photos[MAIN_BUCKET]?.length,
    'staff.err.receptionPhoto',
  )
  // Each problem needs its own photo if its type requires one; the main photos of the sheet don't
  // count for it.
  assertSheet(
    problems.every((problem) => problem.photos.length || proofs.problemPolicy(problem.type) !== 'required'),
    'staff.err.issuePhoto',
  )
}

/**
 * Blank text leaves out note or quantity, while photos is kept even when empty.
 */
const problemData = ({ id, type, note, quantity, photos }: TypedProblem) => ({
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
 * Indexing the mapped type by StaffCommand yields a union of type and data pairs, so a case below
 * that returns the wrong data for its type fails to compile.
 */
type SheetCommand = { [T in StaffCommand]: { type: T; data: CommandData<T> } }[StaffCommand]

/** Builds the command of a sheet. Throws if something is missing. */
export function sheetCommand(sheet: FilledSheet, state: State, proofs: Proofs): SheetCommand {
  const { kind, meta, storeId, fields, lines, photos, problems } = sheet
  const mainPhotos = photos[MAIN_BUCKET] ?? []
  const common = { storeId, ...filledFields(fields, 'note') }
  const photoData = mainPhotos.length > 0 && { photos: mainPhotos }
  const transferId = meta.transfer?.id ?? ''
  // Runs before the switch because both receiving kinds share these rules. A failure throws before
  // any data is built for them.
  if (isReceiving(kind)) checkReceiving(sheet, state, proofs)
  const received = { photos: mainPhotos, anomalies: problems.map(problemData) }
  switch (kind) {
    case 'count':
      return { type: 'staff.count.submit', data: { ...common, ...countData(sheet, state) } }
    case 'delivery':
      return { type: 'staff.delivery.submit', data: { ...common, ...deliveryData(sheet), ...received } }
    case 'stockop':
      // The note comes from stockOpData, which respects the rule's policy. Spreading common here
      // would bring back a hidden note.
      return { type: 'staff.stockop.submit', data: { storeId, ...stockOpData(sheet, proofs) } }
    case 'transfer-request':
      // A request refuses any line at 0, whereas shipping below needs just one line above 0.
      assertSheet(
        lines.every(({ quantity }) => quantity > 0),
        'staff.err.wantedAboveZero',
      )
      return {
        type: 'staff.transfer.request',
        data: { ...common, sourceStoreId: fields.sourceStoreId ?? '', lines, ...photoData },
      }
    case 'transfer-approve':
      return { type: 'staff.transfer.approve', data: approvalData(sheet) }
    case 'transfer-ship':
      assertSheet(
        lines.some(({ quantity }) => quantity > 0),
        'staff.err.shipAtLeastOne',
      )
      return { type: 'staff.transfer.ship', data: { ...common, id: transferId, lines, ...photoData } }
    case 'transfer-receive':
      return { type: 'staff.transfer.receive', data: { ...common, id: transferId, lines, ...received } }
    case 'task':
      return { type: 'staff.task.complete', data: { ...common, id: meta.task?.id ?? '', ...photoData } }
  }
}

/**
 * Splits a count with more lines than a document may have. Nothing counts twice, since each line is in one part only.
 */
export function splitCount({ type, data }: SheetCommand): Array<SheetCommand['data']> {
  // A count that fits, and any other command, comes back as the same data object in a one-element
  // array, so callers can loop in both cases.
  if (type !== 'staff.count.submit' || data.lines.length <= MAX_LINES) return [data]
  const { photos, lines, ...common } = data
  // With a limit of 500, 1,100 lines make three parts of 500, 500 and 100, in their original
  // order. Only the first part gets the photos, so they aren't sent repeatedly.
  return Array.from({ length: Math.ceil(lines.length / MAX_LINES) }, (_, index) => ({
    ...common,
    ...(index === 0 && photos !== undefined && { photos }),
    lines: lines.slice(index * MAX_LINES, (index + 1) * MAX_LINES),
  }))
}
