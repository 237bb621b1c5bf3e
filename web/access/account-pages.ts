/*
 * Shows one of four public account pages in a single root element, chosen by a data attribute.
 * `open` checks the link where needed, then shows a form; its submit event leads through `submit`
 * and `sendForm` to the server. The answer replaces the form with a closing card or an
 * invalid-link card, or puts an error in the form. `createPost` turns failed requests into errors
 * with a text key or a status and code, and the choice of card and text depends on these.
 */
import { isPlainObject, type PlainObject } from '../../shared/core/validate.ts'
import { passwordIssue } from '../../shared/wire/password-rule.ts'
import { codeOf, type Failure, failure } from '../device/failure.ts'
import { askShop } from '../device/shop-answer.ts'
import { type TextKey, t, tIf } from '../i18n.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { brand } from './launch.ts'
import { accountField, secretField } from './password-fields.ts'

/** Public account pages, mostly opened from links in emails. They need no workspace and store nothing. */

const PAGE_KINDS = ['invite', 'reset', 'forgot', 'verify'] as const
type PageKind = (typeof PAGE_KINDS)[number]

type Post = (path: string, body: object) => Promise<PlainObject>

/** Posts to the shop server, whose address follows from the page's. The token is only sent in the body. */
export function createPost(pageUrl: string, fetch: typeof globalThis.fetch): Post {
  return async (path, body) => {
    const request: RequestInit = {
      method: 'POST',
      credentials: 'omit',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }
    // This catch covers only a request that got no answer. Its error has a text key, so `failText`
    // shows its message as it is.
    const response = await askShop(new URL(`../api/${path}`, pageUrl).href, request, fetch).catch(() => {
      throw failure('accountPage.offline')
    })
    // A body that isn't JSON, or isn't a plain object, counts as an empty answer. So an OK
    // response without a body still succeeds, and a 502 with an HTML page becomes an error with
    // the message "HTTP 502" and no code.
    const answer: unknown = await response.json().catch(() => null)
    const content = isPlainObject(answer) ? answer : {}
    if (response.ok) return content
    const { error = `HTTP ${response.status}`, code } = content
    throw Object.assign(new Error(String(error)), { status: response.status, code })
  }
}

/** Never shows the server's own message, which may reveal something to a stranger. */
function failText(error: unknown): string {
  // A key marks an error raised in the browser, with a message meant for the user. Other errors
  // are looked up by code, for example `error.TOKEN_INVALID`, and get a general text if there is
  // none for the code.
  const { key, message } = error as Failure
  return key ? message : (tIf(`error.${codeOf(error)}`) ?? t('accountPage.failed'))
}

const isTokenInvalid = (error: unknown) => codeOf(error) === 'TOKEN_INVALID'

interface AccountPageDeps {
  root: HTMLElement
  /** From the link in the email. */
  token: string
  post: Post
  /** Sign-in page of the office. */
  signInUrl: string
}

export function createAccountPage({ root, token, post, signInUrl }: AccountPageDeps) {
  const requestedKind = root.dataset.accountPage as PageKind
  // The cast above checks nothing, so a missing or unknown value is caught here. It falls back to
  // the one page that works without a token.
  const kind = PAGE_KINDS.includes(requestedKind) ? requestedKind : 'forgot'
  const pageText = (part: 'title' | 'intro' | 'submit' | 'doneTitle') => t(`accountPage.${kind}.${part}`)

  const signInLink = () => html`<a class="primary" href="${signInUrl}">${t('accountPage.toSignIn')}</a>`
  // Without a message the box is rendered hidden, so that `submit` can find it by its id and fill
  // it later.
  const errorBox = (message = '') =>
    html`<p id="account-page-error" class="modal-error" role="alert" ${!message && html`hidden`}>${message}</p>`

  function showCard(title: string, content: Content): void {
    fill(
      root,
      html`<main class="launch account-page">${brand('Point of Sale')}<section class="panel"><h1>${title}</h1>${content}</section></main>`,
    )
  }

  function showInvalidLink(): void {
    const newLink = html`<a href="./forgot">${t('accountPage.askAgain')}</a>`
    showCard(pageText('title'), html`${notice(t('error.TOKEN_INVALID'), 'error')}${newLink}${signInLink()}`)
  }

  const showDone = (account = ''): void =>
    showCard(pageText('doneTitle'), html`${notice(t(`accountPage.${kind}.done`, { account }), 'ok')}${signInLink()}`)

  function formFields(): Content {
    // Verifying takes no input, but still needs a press of the button: opening the link alone
    // changes nothing.
    if (kind === 'verify') return ''
    if (kind === 'forgot') return accountField()
    return [
      secretField('newPassword', t('accountPage.password'), 'new-password', t('accountPage.passwordHelp')),
      secretField('confirmPassword', t('accountPage.confirm'), 'new-password'),
    ]
  }

  function showForm(): void {
    const intro = html`<div class="launch-said"><p>${pageText('intro')}</p>${errorBox()}</div>`
    const form: Markup = html`<form id="account-page-form">${intro}${formFields()}<button type="submit" class="primary">${pageText('submit')}</button></form>`
    const backLink = kind === 'forgot' && html`<a href="${signInUrl}">${t('accountPage.toSignIn')}</a>`
    showCard(pageText('title'), html`${form}${backLink}`)
  }

  // Checks the input before anything is sent. A thrown failure ends up in the form's error box,
  // and the fields keep what was typed.
  async function sendForm(form: HTMLFormElement): Promise<PlainObject> {
    const { account, newPassword, confirmPassword } = formValues(form)
    if (kind === 'verify') return post('accounts/verify', { token })
    if (kind === 'forgot') {
      const name = String(account ?? '').trim()
      if (!name) throw failure('consoleLogin.accountRequired')
      return post('accounts/reset', { account: name })
    }
    // Unlike the account name, the password isn't trimmed: spaces at its ends are part of it.
    const password = String(newPassword ?? '')
    const issue = passwordIssue(password)
    if (issue) throw failure(`error.${issue}` satisfies TextKey)
    if (password !== confirmPassword) throw failure('accountPage.mismatch')
    return post(kind === 'invite' ? 'accounts/invite/accept' : 'accounts/reset/confirm', { token, password })
  }

  async function submit(form: HTMLFormElement): Promise<void> {
    const errorElement = form.querySelector<HTMLElement>('#account-page-error')
    const button = form.querySelector<HTMLButtonElement>('[type="submit"]')
    if (errorElement) errorElement.hidden = true
    // Prevents a second request while the first is running. Only an error that leaves the form in
    // place enables the button again.
    if (button) button.disabled = true
    try {
      const { account } = await sendForm(form)
      showDone(typeof account === 'string' ? account : '')
    } catch (error) {
      // The link can become invalid after it was checked. The form could never succeed then, so it
      // is replaced.
      if (isTokenInvalid(error)) return showInvalidLink()
      if (errorElement) Object.assign(errorElement, { textContent: failText(error), hidden: false })
      if (button) button.disabled = false
    }
  }

  /** Retries without reloading the page: the token is only in memory, so the link would seem invalid. */
  function showRetry(error: unknown): void {
    const retryButton = html`<button type="button" class="ghost">${t('boot.retry')}</button>`
    showCard(pageText('title'), html`${errorBox(failText(error))}${retryButton}${signInLink()}`)
    // Takes the first button in the root, so nothing rendered before the retry button may contain
    // one. A further failure builds a new card with its own listener.
    root.querySelector('button')?.addEventListener('click', () => void showFormIfLinkValid(), { once: true })
  }

  async function showFormIfLinkValid(): Promise<void> {
    try {
      // Report an invalid link before a password is typed. The check doesn't use up the link: mail scanners open it,
      // too.
      if (kind === 'invite' || kind === 'reset') await post('accounts/link', { kind, token })
      // The forgot and verify pages get here without a request, so a bad verification token is
      // only noticed when the form is sent.
      showForm()
    } catch (error) {
      if (isTokenInvalid(error)) showInvalidLink()
      else showRetry(error)
    }
  }

  async function open(): Promise<void> {
    // Listens on the root because the forms come and go inside it. Call `open` only once, or each
    // form would be sent twice.
    root.addEventListener('submit', (event) => {
      event.preventDefault()
      void submit(event.target as HTMLFormElement)
    })
    if (kind !== 'forgot' && !token) showInvalidLink()
    else await showFormIfLinkValid()
  }

  return { open }
}
