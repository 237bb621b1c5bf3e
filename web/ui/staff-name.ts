import { OWNER_KEYS } from '../../shared/access/owner-key.ts'
import { findById } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'
import { t } from '../i18n.ts'

/** Who it was, in words: also with the owner's own key, and whoever isn't in this shop's team any more. */
export function staffName({ staff }: Pick<State, 'staff'>, id: string | null | undefined, tr: typeof t = t): string {
  if (!id) return '—'
  return findById(staff, id)?.name || tr(OWNER_KEYS.includes(id) ? 'common.role.owner' : 'common.otherStaff')
}
