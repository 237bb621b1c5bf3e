import type { Subject } from './subject.ts'

/** Updates the till, but never during a sale. */
export const updates: Subject = ({ extensions }, { appUpdate }) => {
  extensions.add('session', { afterRender: appUpdate.rendered })
  extensions.add('banner', appUpdate.notice)
  extensions.add('device', appUpdate.panel)
  return []
}
