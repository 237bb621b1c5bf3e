import { lotKind } from '../../shared/value/lots.ts'
import type { PrepaidLot } from '../../shared/value/rows.ts'
import { formatDate, t } from '../i18n.ts'

/** What value is called, wherever it is told. */

type Named = Pick<PrepaidLot, 'valueType' | 'source' | 'account' | 'remainingUnits'>

/** A top-up is no card and no pass, so a customer's list says how it came. */
export function lotName(lot: Named): string {
  if (lot.valueType === undefined) return t(lot.source === 'issue' ? 'value.topUp' : 'value.credit')
  const kind = t(`prepaid.type.${lotKind(lot)}`)
  return lot.remainingUnits === undefined ? kind : `${kind} · ${t('prepaid.unitsLeft', { count: lot.remainingUnits })}`
}

const DAY: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short', year: 'numeric' }

/** The day of an instant in a list of the shop's own. */
export const dayAndYear = (at: string | null): string => formatDate(at, DAY)
