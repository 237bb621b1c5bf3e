/*
 * Draws the lock screen in two layers, so that frequent changes leave the PIN pad alone. The main
 * markup depends on the store, the team and the language, and has empty places for the network
 * line and the links. Those two are filled separately after it. The text last drawn is remembered
 * for each element, and an equal text is not drawn again.
 */
import type { State } from '../../shared/state/model.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { t } from '../i18n.ts'
import { roleName } from '../shell/role-name.ts'
import { activeStaff } from '../ui/active-staff.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'
import { empty } from '../ui/states.ts'
import { brand, languagePicker } from './launch.ts'
import { pinPadHtml, syncPinPad } from './pin-pad.ts'
import { redraw } from './redraw.ts'

/**
 * Lock screen of a till: the members and a PIN pad. It is the first screen that a till shows, so it must load few
 * files.
 */

export const LOCK_FORM = 'staff-login-form'

interface LockView {
  state: Pick<State, 'stores' | 'staff' | 'roles'>
  storeId: string
  network: 'up' | 'down' | 'unknown'
  /** True if the shop server no longer accepts this till's key. */
  signedOut: boolean
  links: Content
}

/**
 * The order decides: with the network down, a till that is also signed out shows the offline line.
 * The signed-out line comes before online and connecting.
 */
function networkLine({ network, signedOut }: LockView): Markup {
  if (network === 'down') {
    const shortText = html`<span class="title-short" aria-hidden="true">${t('shell.offline')}</span>`
    return statusLine(html`<span class="title-full">${t('lock.offline')}</span>${shortText}`, 'off')
  }
  if (signedOut) return statusLine(t('lock.signedOut'), 'off', 'signed-out')
  return network === 'up' ? statusLine(t('lock.online')) : statusLine(t('lock.connecting'), 'warn')
}

/**
 * Leaves `.lock-network` and `.lock-links` empty on purpose: with their content in here, each
 * network change would alter this text and redraw the pad.
 */
function lockMarkup({ state, storeId }: LockView): Markup {
  const staff = activeStaff({ state })
  const emptyTeam = empty(t('lock.nobody'), t('lock.nobodyHelp'), {
    icon: 'switch-user',
    action: ghost(t('shell.sync'), 'sync'),
  })
  // A team of one is selected from the start. With two or more members, nobody is.
  const pad = pinPadHtml({
    staff,
    selected: staff.length === 1 ? staff[0]?.id : '',
    between: html`<p id="staff-login-error" class="modal-error" role="alert" hidden></p>`,
    submitLabel: t('lock.open'),
    roleName: (role) => roleName(state, role),
  })
  return html`<main class="lock" data-screen="lock">
    <section class="lock-side">${brand(nameOfStore(state, storeId))}<h1>${t('lock.yourTurn')}</h1><p>${t('lock.identify')}</p><div class="lock-network"></div></section>
    <section class="lock-card">
      <div class="lock-head"><h2>${t('lock.locked')}</h2>${languagePicker()}</div>
      ${staff.length ? html`<p class="muted">${t('lock.attributed')}</p><form id="${LOCK_FORM}" novalidate>${pad}</form>` : emptyTeam}
      <div class="lock-links wrap"></div>
    </section>
  </main>`
}

/**
 * Keyed by element, so a replaced element counts as not drawn yet. The weak keys let entries of
 * removed elements be collected.
 */
const drawnMarkup = new WeakMap<Element, string>()

/**
 * Redraws only what has changed, so that a slow tap doesn't lose its button when a sync ends or the program has loaded.
 */
export function drawLock(root: Element, view: LockView): void {
  const screen = lockMarkup(view)
  const currentScreen = root.firstElementChild
  // Compares with the element now in the root. If another page was drawn there in the meantime, it
  // has no entry, and the lock screen is drawn in full.
  if (!currentScreen || drawnMarkup.get(currentScreen) !== screen.text) {
    redraw(root, screen)
    // The pad is new after a redraw, so it has to be synced again. An unchanged screen skips this.
    syncPinPad(root.querySelector('[data-pin-pad]'))
    drawnMarkup.set(root.firstElementChild as Element, screen.text)
  }
  // Must follow the redraw above, which creates both containers. New ones have no entry yet, so
  // they are filled even if the content is the same as before.
  for (const [selector, content] of [
    ['.lock-network', networkLine(view)],
    ['.lock-links', html`${view.links}`],
  ] as const) {
    const container = root.querySelector(selector) as Element
    if (drawnMarkup.get(container) === content.text) continue
    fill(container, content)
    drawnMarkup.set(container, content.text)
  }
}
