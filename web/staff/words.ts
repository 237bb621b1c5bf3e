import { findById } from '../../shared/core/validate.ts'
import type { StaffDocument, Task } from '../../shared/staff/rows.ts'
import type { State } from '../../shared/state/model.ts'
import { t, tIf } from '../i18n.ts'
import type { IconName } from '../ui/icons.ts'

/** Names and icons of staff documents, tasks and lines. */

export type SheetKind =
  | 'count'
  | 'delivery'
  | 'stockop'
  | 'transfer-request'
  | 'transfer-approve'
  | 'transfer-ship'
  | 'transfer-receive'
  | 'task'

const DOC_GLYPHS: Readonly<Record<StaffDocument['type'], IconName>> = {
  inventory_count: 'count',
  reception: 'delivery',
  stock_op: 'stockop',
  task_done: 'task',
  transfer_request: 'transfer',
  transfer_shipment: 'transfer',
}

export const documentIcon = (type: StaffDocument['type']): IconName => DOC_GLYPHS[type] ?? 'task'
export const documentName = (type: string): string => tIf(`staff.doc.${type}`) ?? t('staff.report')

/** Delivery tasks get their title from the engine, in one language: it is translated here. */
export function taskTitle({ type, title, name }: Task): string {
  const text = title || name || ''
  return type === 'delivery' ? text.replace(/^Reception(?= · |$)/, documentName('reception')) : text
}

const COMMON_STATUS_NAMES: Readonly<Record<string, () => string>> = {
  received: () => t('common.received'),
  cancelled: () => t('common.cancelled'),
  open: () => t('common.open.status'),
}
export const statusName = (status: string): string =>
  COMMON_STATUS_NAMES[status]?.() ?? tIf(`staff.status.${status}`) ?? status

/** A request for goods has the status of its transfer, which a manager may still have to approve. */
export const documentStatus = (
  { staffTransfers }: Pick<State, 'staffTransfers'>,
  { id, type, status }: StaffDocument,
): string => (type === 'transfer_request' && findById(staffTransfers, id)?.status) || status

type Policy = 'required' | 'optional' | 'hidden'
export function policyOf(value: unknown): Policy {
  if (value === 'hidden' || value === 'disabled') return 'hidden'
  return value === 'required' ? 'required' : 'optional'
}

export interface NamedLine {
  itemId: string
  variantId?: string | null | undefined
  name?: string | undefined
  variantName?: string | null | undefined
}

/** Names the goods of a line, even if the item was deleted since. */
export function lineLabel({ items }: Pick<State, 'items'>, line: NamedLine): string {
  const item = findById(items, line.itemId)
  const variant = line.variantName || findById(item?.variants, line.variantId)?.name
  return [line.name || item?.name || t('staff.itemUnavailable'), variant].filter(Boolean).join(' · ')
}

export function qtyLabel(kind: SheetKind | 'expect'): string {
  switch (kind) {
    case 'transfer-request':
      return t('staff.qty.wanted')
    case 'transfer-approve':
      return t('staff.qty.approved')
    case 'stockop':
      return t('staff.qty.removed')
    case 'expect':
      return t('staff.qty.ordered')
    default:
      return t('staff.qty.actual')
  }
}

/** Removes the plus at the start of a text, which the button's icon shows already. */
export const withoutPlus = (text: string): string => text.replace(/^[+＋]\s*/, '')
