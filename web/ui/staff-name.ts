import { nameOfMember } from '../../shared/documents/words.ts'
import type { State } from '../../shared/state/model.ts'
import { t } from '../i18n.ts'

/** Who it was, in the words of this screen. */
export const staffName = (state: Pick<State, 'staff'>, id: string | null | undefined, tr: typeof t = t): string =>
  nameOfMember(state, id, tr)
