import { findById, isActive } from '../../shared/core/validate.ts'
import type { State } from '../../shared/state/model.ts'

/** Lists the members of all shops. Those with the same name also have the names of their shops. */
export const activeStaff = ({ state: { staff, stores } }: { state: Pick<State, 'staff' | 'stores'> }) =>
  staff.filter(isActive).map((member, _index, members) => {
    const isUnique = members.every(({ id, name }) => id === member.id || name !== member.name)
    const shops = (member.storeIds ?? []).map((id) => findById(stores, id)?.name)
    return isUnique ? member : { ...member, name: [member.name, ...shops].filter(Boolean).join(', ') }
  })
