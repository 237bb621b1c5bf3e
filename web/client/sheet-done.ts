import type { Client } from './client.ts'

/** A sheet did what it was opened for: it closes, the page shows the outcome, and a notice says it. */
export function sheetDone(client: Pick<Client, 'closeModal' | 'render' | 'toast'>, message: string): void {
  client.closeModal()
  client.render()
  client.toast(message)
}
