import { appRoot } from '../device/app-root.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { brand, languagePicker } from './launch.ts'
import { redraw } from './redraw.ts'

/** A device that faces the customers: nobody signs in there. It leads to the page that a till is paired with. */
export function drawDisplayDevice(root: Element, place: string): void {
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
