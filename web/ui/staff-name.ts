import { staffDisplayName } from '../../shared/documents/words.ts'
import type { State } from '../../shared/state/model.ts'
import { t } from '../i18n.ts'

/** In the language of this screen. */
export const staffName = (
  state: Pick<State, 'staff'>,
  id: string | null | undefined,
  translate: typeof t = t,
): string => staffDisplayName(state, id, translate)
