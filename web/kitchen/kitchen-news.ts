import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Content } from '../ui/html.ts'

/** Notes about dishes of open orders, for the screens that list orders and tables. */
export interface KitchenNews {
  /** A short mark if a station cancelled some dishes. */
  cancelledMark(ticket: Ticket): string | undefined
  /** Names the cancelled dishes and the station. */
  cancelledNotice(ticket: Ticket): Content
  /** Dishes that weren't sent to any station. */
  unsent(ticket: Ticket): { mark: string; dishes: string } | undefined
}
