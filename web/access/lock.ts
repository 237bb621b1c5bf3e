import { nameOfStore } from '../../shared/state/store-name.ts'
import type { Client } from '../client/client.ts'
import { appRoot } from '../device/app-root.ts'
import { t } from '../i18n.ts'
import { hideFormError } from '../shell/form-check.ts'
import { type Content, html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost, primary } from '../ui/kit.ts'
import type { Enrolment } from './enrolment.ts'
import { brand, languagePicker } from './launch.ts'
import { isOwnersDevice } from './lent-device.ts'
import { drawLock, LOCK_FORM } from './lock-screen.ts'
import { redraw } from './redraw.ts'

export interface LockDeps {
  page: Document
  /** Content from other subjects, such as a button to clock in. */
  lockLinks(): Content
  enrolment: Pick<Enrolment, 'followEnrollLink'>
}

type LockClient = Pick<Client, 'envelope' | 'state' | 'page' | 'networkDown' | 'isServerOnline'>

/** Shown on a customer display, where nobody signs in. Links to the page that can be paired with a till. */
function drawDisplayDevice(root: Element, storeName: string): void {
  redraw(
    root,
    html`<main class="lock" data-screen="display-device">
      <section class="lock-side">${brand(storeName)}<h1>${t('device.profile.display')}</h1><p>${t('device.profile.display.help')}</p></section>
      <section class="lock-card">
        <div class="lock-head"><h2>${t('device.display.pair')}</h2>${languagePicker()}</div>
        <p>${t('device.display.how')}</p>
        <a class="primary full" href="${appRoot()}?mode=display">${t('device.display.open')}${uiIcon('chevron')}</a>
      </section>
    </main>`,
  )
}

export function createDeviceLock(client: LockClient, deps: LockDeps) {
  const { page: document } = deps
  let wasSignedOut = false

  return function renderDeviceLock(): void {
    const root = document.getElementById('app')
    // While a PIN is checked, its form must stay to show the answer.
    if (!root || document.getElementById(LOCK_FORM)?.dataset.busy) return
    const { state, page } = client
    const { activeStore: storeId, signedOut } = page
    if (client.envelope?.principal?.profile === 'display') {
      drawDisplayDevice(root, nameOfStore(state, storeId))
      deps.enrolment.followEnrollLink()
      return
    }
    const connectionButton = isOwnersDevice(client.envelope)
      ? ghost(t('lock.owner'), 'owner-key')
      : signedOut
        ? primary(t('enrollCode.enter'), 'enroll-code-entry')
        : ghost(t('lock.connection'), 'reconnect')
    const links = html`${deps.lockLinks()}${connectionButton}`
    const network = client.networkDown() ? 'down' : client.isServerOnline() ? 'up' : 'unknown'
    drawLock(root, { state, storeId, network, signedOut, links })
    // The error is about a PIN that was typed before the till was connected again.
    if (wasSignedOut && !signedOut) hideFormError(root)
    wasSignedOut = signedOut
    deps.enrolment.followEnrollLink()
  }
}
