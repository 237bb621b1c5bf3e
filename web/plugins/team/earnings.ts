import type { Client } from '../../client/client.ts'
import { DAY_MONTH, formatDate } from '../../i18n.ts'
import { noon } from './clock-status.ts'

/** Shared by commissions and the service pool. */

export const dayMonth = (day: string): string => formatDate(noon(day), DAY_MONTH)
export const shortPeriod = ({ from, to }: { from: string; to: string }): string => `${dayMonth(from)} – ${dayMonth(to)}`

export const selectOptions = <const T extends string>(ids: readonly T[], name: (id: T) => string) =>
  ids.map((id) => ({ id, name: name(id) }))

/** Figures of the whole past come from the server, except in a demo, which has all data. */
export const canAskServer = ({ envelope, networkDown }: Pick<Client, 'envelope' | 'networkDown'>): boolean =>
  envelope?.demo !== true && !networkDown()
