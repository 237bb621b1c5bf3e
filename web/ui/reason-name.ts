import { findById } from '../../shared/core/validate.ts'
import { isSeededReason, type Reason } from '../../shared/schemas/reasons.ts'
import type { State } from '../../shared/state/model.ts'
import { stateReasons } from '../../shared/state/reasons.ts'
import { type TextKey, t } from '../i18n.ts'

type Translate = (key: TextKey) => string

/** The owner's text, or a translated default. */
export function reasonName(row: Pick<Reason, 'type' | 'name' | 'key'>, translate: Translate = t): string {
  const seeded = `${row.type}.${row.key}`
  return row.name || (isSeededReason(seeded) ? translate(`reasons.seed.${seeded}`) : '')
}

/** The name of a stored reason in the language of this screen, or `text` if it isn't in the list. */
export function reasonLabel(state: State, id: string | null | undefined, text = '', translate: Translate = t): string {
  const row = findById(stateReasons(state), id)
  return (row && reasonName(row, translate)) || text
}
