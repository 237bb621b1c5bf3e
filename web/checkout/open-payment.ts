import type { Client } from '../client/client.ts'
import type { OpenSheet, PaySession } from './pay-session.ts'

/** The payment that stands on the page for the basket at hand; none once somebody has left it. */
export function openPayment(
  document: Document,
  { page }: Pick<Client, 'page'>,
  sheet: Pick<OpenSheet, 'session'>,
): PaySession | null {
  const session = sheet.session()
  const isOpen = document.querySelector('#modal-root #payment-rows') !== null
  return session && isOpen && session.basket === page.basket ? session : null
}
