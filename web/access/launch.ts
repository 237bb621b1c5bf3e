import { t } from '../i18n.ts'
import { languageLabel } from '../ui/fields.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { ghost } from '../ui/kit.ts'
import type { Enrolment } from './enrolment.ts'
import { redraw } from './redraw.ts'
import type { ServerAccess } from './server-access.ts'

/** The first page of a device without a workspace: try the demo, sign in, or set up a till. */

export interface LaunchDeps {
  page: Document
  access: ServerAccess
  enrolment: Pick<Enrolment, 'followEnrollLink'>
  /** The browser refused to keep the program: it opens with a network only. */
  notKept(): boolean
  /** The account sign-in of a browser. */
  account: { blocked(): boolean; section(): Content; ownerKeyTitle(): Content; signupLink(): Content }
  /** The account sign-in of the Android app, and the other ways in that it lists under its form. */
  appSignin: { form(): Markup; more(ownerKeyForm: Markup): Markup }
}

export const brand = (place: Content): Markup =>
  html`<div class="brand"><span class="brand-mark">t.</span><span><b>tobrena</b><small>${place}</small></span></div>`

/** Its change event is the shell's: the choice becomes the device's language. */
export const languagePicker = (): Markup =>
  languageLabel({ 'data-language-select': true, 'aria-label': t('common.language') })

export function createLaunch(deps: LaunchDeps) {
  const { page, access, enrolment, account, appSignin } = deps

  function ownerKeyForm(): Markup {
    return html`<form id="login-form" class="launch-form stack">
      <p id="login-error" class="modal-error" role="alert" hidden></p>
      ${access.addressField()}${access.keyField(t('login.token'), t('login.tokenHelp'))}
      <button type="submit" class="ghost">${t('login.connect')}</button>
    </form>`
  }

  const enrollLaunch = (): Markup =>
    html`<div class="stack">${ghost(t('enrollCode.enter'), 'enroll-code-entry', { icon: 'keypad' })}<p class="launch-or">${t('enrollCode.orKey')}</p></div>`

  const finePrint = (more?: Content) =>
    html`<footer class="launch-fine"><p>${t('login.fine1')}</p><p>${t(deps.notKept() ? 'syncStatus.notKept' : 'login.fine2')}</p>${more}</footer>`

  const heading = (title: string, intro: Content) =>
    html`<header class="launch-head">${brand('Point of Sale')}<h1>${title}</h1><p>${intro}</p></header>`

  function inApp(): Markup {
    return html`<main class="launch launch-app" data-screen="app">${heading(t('signin.title'), t('login.intro'))}
      <section class="launch-forms">${languagePicker()}${appSignin.form()}${appSignin.more(ownerKeyForm())}</section>${finePrint()}</main>`
  }

  /** The order is that of reading; the style sheet puts the demo beside the forms where there is room. */
  function inBrowser(ended: boolean): Markup {
    return html`<main class="launch" data-screen="${ended ? 'account-ended' : 'launch'}">${heading(t('login.ready'), t('consoleLogin.intro'))}
      <section class="launch-forms">${languagePicker()}${account.section()}${!ended && enrollLaunch()}${account.ownerKeyTitle()}${ownerKeyForm()}</section>
      <div class="launch-demo"><button type="button" class="primary" data-action="start-demo">${t('login.demo')}${uiIcon('chevron')}</button><div class="launch-till" aria-hidden="true"></div></div>
      ${finePrint(!ended && account.signupLink())}</main>`
  }

  return function renderLogin(): void {
    const root = page.getElementById('app')
    if (!root) return
    if (access.native()) {
      redraw(root, inApp())
      return
    }
    const ended = account.blocked()
    redraw(root, inBrowser(ended))
    if (!ended) enrolment.followEnrollLink()
  }
}
