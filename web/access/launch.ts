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
  /** True if the browser refused to store the program, which then opens only while online. */
  notKept(): boolean
  /** The account sign-in of a browser. */
  account: { blocked(): boolean; section(): Content; ownerKeyTitle(): Content; signupLink(): Content }
  /** The account sign-in of the Android app, and the alternatives below its form. */
  appSignin: { form(): Markup; otherSignIns(ownerKeyForm: Markup): Markup }
}

export const brand = (subtitle: Content): Markup =>
  html`<div class="brand"><span class="brand-mark">t.</span><span><b>tobrena</b><small>${subtitle}</small></span></div>`

/** The shell handles the change event and applies the language to the device. */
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

  /** The button to enter a setup code, and the line that leads over to the form for a key. */
  const enrollLaunch = (): Markup =>
    html`<div class="stack">${ghost(t('enrollCode.enter'), 'enroll-code-entry', { icon: 'keypad' })}<p class="launch-or">${t('enrollCode.orKey')}</p></div>`

  const finePrint = (link?: Content) =>
    html`<footer class="launch-fine"><p>${t('login.fine1')}</p><p>${t(deps.notKept() ? 'syncStatus.notKept' : 'login.fine2')}</p>${link}</footer>`

  const heading = (title: string, intro: Content) =>
    html`<header class="launch-head">${brand('Point of Sale')}<h1>${title}</h1><p>${intro}</p></header>`

  function appPage(): Markup {
    return html`<main class="launch launch-app" data-screen="app">${heading(t('signin.title'), t('login.intro'))}
      <section class="launch-forms">${languagePicker()}${appSignin.form()}${appSignin.otherSignIns(ownerKeyForm())}</section>${finePrint()}</main>`
  }

  /** In reading order. The style sheet puts the demo beside the forms if there is room. */
  function browserPage(isBlocked: boolean): Markup {
    return html`<main class="launch" data-screen="${isBlocked ? 'account-ended' : 'launch'}">${heading(t('login.ready'), t('consoleLogin.intro'))}
      <section class="launch-forms">${languagePicker()}${account.section()}${!isBlocked && enrollLaunch()}${account.ownerKeyTitle()}${ownerKeyForm()}</section>
      <div class="launch-demo"><button type="button" class="primary" data-action="start-demo">${t('login.demo')}${uiIcon('chevron')}</button><div class="launch-till" aria-hidden="true"></div></div>
      ${finePrint(!isBlocked && account.signupLink())}</main>`
  }

  return function renderLogin(): void {
    const root = page.getElementById('app')
    if (!root) return
    if (access.native()) {
      redraw(root, appPage())
      return
    }
    const isBlocked = account.blocked()
    redraw(root, browserPage(isBlocked))
    if (!isBlocked) enrolment.followEnrollLink()
  }
}
