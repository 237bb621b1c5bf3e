import type { Subject } from './subject.ts'

/** New versions of this till, which never get in the way of a sale. */
export const updates: Subject = {
  atOnce({ adds }, { appUpdate }) {
    adds.add('session', { shown: appUpdate.rendered })
    adds.add('banner', appUpdate.notice)
    adds.add('device', appUpdate.panel)
    return []
  },
}
