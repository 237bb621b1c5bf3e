import type { Client } from '../client/client.ts'
import type { OpenSheet, PaySession } from './pay-session.ts'

/** The session of the visible payment sheet, if it belongs to the current basket. */
export function visibleSession(
  document: Document,
  { page }: Pick<Client, 'page'>,
  sheet: Pick<OpenSheet, 'session'>,
): PaySession | null {
  const session = sheet.session()
  const isOpen = document.querySelector('#modal-root #payment-rows') !== null
  return session && isOpen && session.basket === page.basket ? session : null
}
