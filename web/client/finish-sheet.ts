import type { Client } from './client.ts'

/** Closes the sheet, redraws the page and shows a message. */
export function finishSheet(client: Pick<Client, 'closeModal' | 'render' | 'toast'>, message: string): void {
  client.closeModal()
  client.render()
  client.toast(message)
}
