import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../app/client.ts'
import { t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'
import { brand, languagePicker } from './launch.ts'
import { syncPinPad } from './pin-pad.ts'
import { redraw } from './redraw.ts'
import { activeStaff, type StaffLogin } from './staff-login.ts'

/** An enrolled till that nobody has opened yet: the team's faces, and a PIN. */

const FORM = 'staff-login-form'

export interface LockDeps {
  page: Document
  staffLogin: Pick<StaffLogin, 'staffLoginFields'>
  /** What other subjects offer to whoever stands before a locked till. */
  lockLinks(): Content
}

export function createDeviceLock(client: Pick<Client, 'state' | 'page' | 'networkDown'>, deps: LockDeps) {
  const { page } = deps

  function lockScreen(): Markup {
    const { activeStore } = client.page
    const store = findById(client.state.stores, activeStore)?.name || activeStore
    const staff = activeStaff(client)
    const refused = html`<p id="staff-login-error" class="modal-error" role="alert" hidden></p>`
    const network = client.networkDown() ? statusLine(t('lock.offline'), 'off') : statusLine(t('lock.online'))
    return html`<main class="lock" data-screen="lock">
      <section class="lock-side">${brand(store)}<h1>${t('lock.yourTurn')}</h1><p>${t('lock.identify')}</p>${network}</section>
      <section class="lock-card">
        <div class="lock-head"><h2>${t('lock.locked')}</h2>${languagePicker()}</div>
        <p class="muted">${t('lock.attributed')}</p>
        <form id="${FORM}" novalidate>${deps.staffLogin.staffLoginFields(staff.length === 1 ? staff[0]?.id : '', refused)}</form>
        <div class="lock-links">${deps.lockLinks()}${ghost(t('lock.connection'), 'reconnect')}</div>
      </section>
    </main>`
  }

  function renderDeviceLock(): void {
    const root = page.getElementById('app')
    // While a PIN is checked, its form must stay to show the answer.
    if (!root || page.getElementById(FORM)?.dataset.busy) return
    redraw(root, lockScreen())
    syncPinPad(root.querySelector('[data-pin-pad]'))
  }

  return { renderDeviceLock }
}
