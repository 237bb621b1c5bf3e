import { findById } from '../../shared/core/validate.ts'
import { roleList } from '../../shared/schemas/role-rights.ts'
import type { Role } from '../../shared/schemas/roles.ts'
import type { State } from '../../shared/state/model.ts'
import { t, tIf } from '../i18n.ts'

/** The role's own name, or that of its kind in the page's language. */
export function roleLabel(role: Pick<Role, 'id' | 'name'> | undefined): string {
  return role ? role.name || (tIf(`common.role.${role.id}`) ?? role.id) : ''
}

export const roleName = (state: Pick<State, 'roles'>, id: string): string =>
  roleLabel(findById(roleList(state), id)) || id

/** Includes inactive roles, which members keep. */
export const roleChoices = (state: Pick<State, 'roles'>) =>
  roleList(state).map((role) => {
    const label = roleLabel(role)
    return { id: role.id, name: role.active === false ? `${label} (${t('roles.inactive')})` : label }
  })
