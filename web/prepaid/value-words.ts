import { lotKind } from '../../shared/value/lots.ts'
import type { PrepaidLot } from '../../shared/value/rows.ts'
import { DAY_MONTH_YEAR, formatDate, t } from '../i18n.ts'

/** Names for prepaid value. */

type NamedLot = Pick<PrepaidLot, 'valueType' | 'source' | 'account' | 'remainingUnits'>

/** A lot without a kind is named by its origin: a top-up or a credit. */
export function lotName(lot: NamedLot): string {
  if (lot.valueType === undefined) return t(lot.source === 'issue' ? 'value.topUp' : 'value.credit')
  const kind = t(`prepaid.type.${lotKind(lot)}`)
  return lot.remainingUnits === undefined ? kind : `${kind} · ${t('prepaid.unitsLeft', { count: lot.remainingUnits })}`
}

export const dayAndYear = (at: string | null): string => formatDate(at, DAY_MONTH_YEAR)
