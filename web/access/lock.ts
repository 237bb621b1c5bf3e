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
  /** What other subjects offer to whoever stands before a locked till. */
  lockLinks(): Content
  enrolment: Pick<Enrolment, 'followEnrollLink'>
}

type LockClient = Pick<Client, 'envelope' | 'state' | 'page' | 'networkDown' | 'isServerOnline'>

/** A device that faces the customers: nobody signs in there. It leads to the page that a till is paired with. */
function drawDisplayDevice(root: Element, place: string): void {
  redraw(
    root,
    html`<main class="lock" data-screen="display-device">
      <section class="lock-side">${brand(place)}<h1>${t('device.profile.display')}</h1><p>${t('device.profile.display.help')}</p></section>
      <section class="lock-card">
        <div class="lock-head"><h2>${t('device.display.pair')}</h2>${languagePicker()}</div>
        <p>${t('device.display.how')}</p>
        <a class="primary full" href="${appRoot()}?mode=display">${t('device.display.open')}${uiIcon('chevron')}</a>
      </section>
    </main>`,
  )
}

export function createDeviceLock(client: LockClient, deps: LockDeps) {
  const { page } = deps
  let wasSignedOut = false

  return function renderDeviceLock(): void {
    const root = page.getElementById('app')
    // While a PIN is checked, its form must stay to show the answer.
    if (!root || page.getElementById(LOCK_FORM)?.dataset.busy) return
    const { state, page: memory } = client
    const { activeStore: storeId, signedOut } = memory
    if (client.envelope?.principal?.profile === 'display') {
      drawDisplayDevice(root, nameOfStore(state, storeId))
      return
    }
    const connection = isOwnersDevice(client.envelope)
      ? ghost(t('lock.owner'), 'owner-key')
      : signedOut
        ? primary(t('enrollCode.enter'), 'enroll-code-entry')
        : ghost(t('lock.connection'), 'reconnect')
    const links = html`${deps.lockLinks()}${connection}`
    const network = client.networkDown() ? 'down' : client.isServerOnline() ? 'up' : 'unknown'
    drawLock(root, { state, storeId, network, signedOut, links })
    // The refusal of a PIN, before the till was connected again.
    if (wasSignedOut && !signedOut) hideFormError(root)
    wasSignedOut = signedOut
    deps.enrolment.followEnrollLink()
  }
}
