import { DIGEST_DEFAULTS, lastCompletedDay, zonedTime } from '../core/business-day.ts'
import { localDay } from '../core/time.ts'
import type { Store } from '../schemas/stores.ts'
import type { State } from '../state/model.ts'
import { shopTimeZone } from '../state/time-zone.ts'
import type { Digest } from './digest.ts'
import type { DigestFormatter } from './digest-format.ts'

/** Subject, recipients and time of the mail with the daily summary. */

export function digestSubject(digest: Pick<Digest, 'storeName' | 'day'>, { tr, shortDay }: DigestFormatter): string {
  return tr('digest.subject', { store: digest.storeName, date: shortDay(digest.day) })
}

export function digestRecipients(store: Pick<Store, 'digestRecipients'>): string[] {
  const { digestRecipients } = store
  return Array.isArray(digestRecipients) ? digestRecipients.filter(Boolean) : []
}

/**
 * Returns the business day whose summary is to be mailed: the same from the store's sending time until midnight. Null
 * before, and if the store mails no summaries.
 */
export function digestDue(state: State, store: Store | undefined, now: number): string | null {
  if (!store || store.active === false || store.digestEnabled !== true || !digestRecipients(store).length) return null
  const timeZone = shopTimeZone(state)
  const sendingTime = zonedTime(localDay(now, timeZone), store.digestTime || DIGEST_DEFAULTS.time, timeZone)
  return now < sendingTime
    ? null
    : lastCompletedDay(sendingTime, store.dayStartsAt || DIGEST_DEFAULTS.dayStartsAt, timeZone)
}
