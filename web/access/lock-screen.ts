import type { State } from '../../shared/state/model.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { t } from '../i18n.ts'
import { roleName } from '../shell/role-name.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { ghost, statusLine } from '../ui/kit.ts'
import { empty } from '../ui/states.ts'
import { activeStaff } from './active-staff.ts'
import { brand, languagePicker } from './launch.ts'
import { pinPadHtml, syncPinPad } from './pin-pad.ts'
import { redraw } from './redraw.ts'

/** An enrolled till that nobody has opened yet: the team's faces, and a PIN. A till opens with it, so few files draw it. */

export const LOCK_FORM = 'staff-login-form'

interface LockView {
  /** The rows that it shows. */
  state: Pick<State, 'stores' | 'staff' | 'roles'>
  storeId: string
  network: 'up' | 'down' | 'unknown'
  /** The shop server no longer knows this till. */
  signedOut: boolean
  links: Content
}

function networkLine({ network, signedOut }: LockView): Markup {
  if (network === 'down') {
    const short = html`<span class="title-short" aria-hidden="true">${t('shell.offline')}</span>`
    return statusLine(html`<span class="title-full">${t('lock.offline')}</span>${short}`, 'off')
  }
  if (signedOut) return statusLine(t('lock.signedOut'), 'off', 'signed-out')
  return network === 'up' ? statusLine(t('lock.online')) : statusLine(t('lock.connecting'), 'warn')
}

function lockScreen({ state, storeId }: LockView): Markup {
  const staff = activeStaff({ state })
  const nobody = empty(t('lock.nobody'), t('lock.nobodyHelp'), {
    icon: 'switch-user',
    action: ghost(t('shell.sync'), 'sync'),
  })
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
      ${staff.length ? html`<p class="muted">${t('lock.attributed')}</p><form id="${LOCK_FORM}" novalidate>${pad}</form>` : nobody}
      <div class="lock-links wrap"></div>
    </section>
  </main>`
}

const drawn = new WeakMap<Element, string>()

/** What still holds stays under the finger, which may be slow, while a sync ends or the program comes. */
export function drawLock(root: Element, view: LockView): void {
  const screen = lockScreen(view)
  const standing = root.firstElementChild
  if (!standing || drawn.get(standing) !== screen.text) {
    redraw(root, screen)
    syncPinPad(root.querySelector('[data-pin-pad]'))
    drawn.set(root.firstElementChild as Element, screen.text)
  }
  for (const [selector, part] of [
    ['.lock-network', networkLine(view)],
    ['.lock-links', html`${view.links}`],
  ] as const) {
    const place = root.querySelector(selector) as Element
    if (drawn.get(place) === part.text) continue
    fill(place, part)
    drawn.set(place, part.text)
  }
}
