/*
 * Builds the restaurant floor from separate parts that share one client and one set of table
 * helpers. Those helpers are made first because the page, the ticket sheet and the moves read
 * them, and covers precede the sheet because the sheet seats guests at an empty table through
 * `covers.openTable`. The caller gets the page renderer together with the parts.
 */
import type { Ticket } from '../../../shared/tickets/rows.ts'
import type { Screen } from '../../client/screen.ts'
import { t } from '../../i18n.ts'
import type { KitchenNews } from '../../kitchen/kitchen-news.ts'
import { type CoversClient, type CoversDeps, createCovers } from './covers.ts'
import { createTableEditor, type EditorClient } from './editor.ts'
import { createFloorPage, type FloorPageClient } from './floor-page.ts'
import { createTableMoves, type MoveClient, type MoveDeps } from './move.ts'
import { createTables, type TablesClient } from './tables.ts'
import { createTicketSheet, type TicketSheetClient } from './ticket-sheet.ts'

/** The floor of a restaurant: its page and its sheets. */

type FloorClient = TablesClient & FloorPageClient & CoversClient & TicketSheetClient & MoveClient & EditorClient

interface FloorDeps extends Pick<CoversDeps, 'assertFree' | 'startTable'>, Pick<MoveDeps, 'billedGuard'>, KitchenNews {
  ticketTotal(ticket: Ticket): number
  loadTicket(id: string): void
}

export function createFloorUI(client: FloorClient, deps: FloorDeps) {
  /** Changing a ticket would make the copy at the till outdated. */
  function assertNotAtTill(...ids: readonly string[]): void {
    // Read on every call, so the check follows the ticket open at that moment. With 'a' open, the
    // ids 'b' and 'a' throw, while 'b' alone passes.
    const { currentTicket } = client.page
    if (currentTicket && ids.includes(currentTicket)) throw new Error(t('ticket.busy'))
  }
  const tables = createTables(client, deps.ticketTotal)
  const floor = createFloorPage(client, tables, deps)
  const covers = createCovers(client, { ...deps, assertNotAtTill })
  const sheet = createTicketSheet(client, tables, { ...deps, openTable: covers.openTable })
  const moves = createTableMoves(client, tables, { ...deps, assertNotAtTill })
  const editor = createTableEditor(client)
  return {
    pages: { floor: floor.renderPage },
    parts: [floor, covers, sheet, moves, editor],
  } satisfies Screen
}
