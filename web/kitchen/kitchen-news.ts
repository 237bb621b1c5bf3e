import type { Ticket } from '../../shared/tickets/rows.ts'
import type { Content } from '../ui/html.ts'

/** What whoever looks at an open order should know of its dishes, for the screens that list orders and tables. */
export interface KitchenNews {
  /** A word where a station cancelled some of them. */
  cancelled(ticket: Ticket): string | undefined
  /** Which dishes, and by what station. */
  aboutCancelled(ticket: Ticket): Content
  /** Those of which no station was told. */
  unsent(ticket: Ticket): { mark: string; dishes: string } | undefined
}
