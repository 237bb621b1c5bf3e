import type { Client } from '../app/client.ts'
import { t } from '../i18n.ts'
import { type Content, html } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { drawLock, LOCK_FORM } from './lock-screen.ts'

export interface LockDeps {
  page: Document
  /** What other subjects offer to whoever stands before a locked till. */
  lockLinks(): Content
}

export function createDeviceLock(client: Pick<Client, 'state' | 'page' | 'networkDown'>, deps: LockDeps) {
  const { page } = deps

  function renderDeviceLock(): void {
    const root = page.getElementById('app')
    // While a PIN is checked, its form must stay to show the answer.
    if (!root || page.getElementById(LOCK_FORM)?.dataset.busy) return
    const links = html`${deps.lockLinks()}${ghost(t('lock.connection'), 'reconnect')}`
    const { state } = client
    drawLock(root, { state, storeId: client.page.activeStore, offline: client.networkDown(), links })
  }

  return { renderDeviceLock }
}
