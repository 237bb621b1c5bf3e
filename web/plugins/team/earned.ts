import type { Client } from '../../client/client.ts'
import { formatDate } from '../../i18n.ts'
import { noon } from './clock-words.ts'

/** Words and figures that commissions and the service pool have in common. */

export const dayMonth = (day: string): string => formatDate(noon(day), { day: 'numeric', month: 'short' })
export const shortPeriod = ({ from, to }: { from: string; to: string }): string => `${dayMonth(from)} – ${dayMonth(to)}`

/** What a select offers. */
export const choices = <const T extends string>(ids: readonly T[], name: (id: T) => string) =>
  ids.map((id) => ({ id, name: name(id) }))

/** Figures over the whole past come from the server; a demo has it all. */
export const asksServer = ({ envelope, networkDown }: Pick<Client, 'envelope' | 'networkDown'>): boolean =>
  envelope?.demo !== true && !networkDown()
