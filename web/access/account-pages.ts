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

/** The pages that the links in mails lead to. They need no workspace, and store nothing. */

const KINDS = ['invite', 'reset', 'forgot', 'verify'] as const
type Kind = (typeof KINDS)[number]

type Post = (path: string, body: object) => Promise<PlainObject>

/** The shop server's calls, found from the page's own address. The token travels in their bodies only. */
export function createPost(page: string, fetch: typeof globalThis.fetch): Post {
  return async (path, body) => {
    const request: RequestInit = {
      method: 'POST',
      credentials: 'omit',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    }
    const response = await askShop(new URL(`../api/${path}`, page).href, request, fetch).catch(() => {
      throw failure('accountPage.offline')
    })
    const answer: unknown = await response.json().catch(() => null)
    const content = isPlainObject(answer) ? answer : {}
    if (response.ok) return content
    const { error = `HTTP ${response.status}`, code } = content
    throw Object.assign(new Error(String(error)), { status: response.status, code })
  }
}

/** A server's own words never show here: they may tell a stranger something. */
function failText(error: unknown): string {
  const { key, message } = error as Failure
  return key ? message : (tIf(`error.${codeOf(error)}`) ?? t('accountPage.failed'))
}

const isDead = (error: unknown) => codeOf(error) === 'TOKEN_INVALID'

interface AccountPageDeps {
  root: HTMLElement
  /** Of the link in the mail. */
  token: string
  post: Post
  /** The office's sign-in. */
  home: string
}

export function createAccountPage({ root, token, post, home }: AccountPageDeps) {
  const asked = root.dataset.accountPage as Kind
  const kind = KINDS.includes(asked) ? asked : 'forgot'
  const text = (part: 'title' | 'intro' | 'submit' | 'doneTitle') => t(`accountPage.${kind}.${part}`)

  const toSignIn = () => html`<a class="primary" href="${home}">${t('accountPage.toSignIn')}</a>`
  const errorLine = (message = '') =>
    html`<p id="account-page-error" class="modal-error" role="alert" ${!message && html`hidden`}>${message}</p>`

  function card(title: string, content: Content): void {
    fill(
      root,
      html`<main class="launch account-page">${brand('Point of Sale')}<section class="panel"><h1>${title}</h1>${content}</section></main>`,
    )
  }

  function deadCard(): void {
    const again = html`<a href="./forgot">${t('accountPage.askAgain')}</a>`
    card(text('title'), html`${notice(t('error.TOKEN_INVALID'), 'error')}${again}${toSignIn()}`)
  }

  const doneCard = (account = ''): void =>
    card(text('doneTitle'), html`${notice(t(`accountPage.${kind}.done`, { account }), 'ok')}${toSignIn()}`)

  function fields(): Content {
    if (kind === 'verify') return ''
    if (kind === 'forgot') return accountField()
    return [
      secretField('newPassword', t('accountPage.password'), 'new-password', t('accountPage.passwordHelp')),
      secretField('confirmPassword', t('accountPage.confirm'), 'new-password'),
    ]
  }

  function formCard(): void {
    const said = html`<div class="launch-said"><p>${text('intro')}</p>${errorLine()}</div>`
    const form: Markup = html`<form id="account-page-form">${said}${fields()}<button type="submit" class="primary">${text('submit')}</button></form>`
    const way = kind === 'forgot' && html`<a href="${home}">${t('accountPage.toSignIn')}</a>`
    card(text('title'), html`${form}${way}`)
  }

  async function send(form: HTMLFormElement): Promise<PlainObject> {
    const { account, newPassword, confirmPassword } = formValues(form)
    if (kind === 'verify') return post('accounts/verify', { token })
    if (kind === 'forgot') {
      const name = String(account ?? '').trim()
      if (!name) throw failure('consoleLogin.accountRequired')
      return post('accounts/reset', { account: name })
    }
    const password = String(newPassword ?? '')
    const issue = passwordIssue(password)
    if (issue) throw failure(`error.${issue}` satisfies TextKey)
    if (password !== confirmPassword) throw failure('accountPage.mismatch')
    return post(kind === 'invite' ? 'accounts/invite/accept' : 'accounts/reset/confirm', { token, password })
  }

  async function submit(form: HTMLFormElement): Promise<void> {
    const line = form.querySelector<HTMLElement>('#account-page-error')
    const button = form.querySelector<HTMLButtonElement>('[type="submit"]')
    if (line) line.hidden = true
    if (button) button.disabled = true
    try {
      const { account } = await send(form)
      doneCard(typeof account === 'string' ? account : '')
    } catch (error) {
      if (isDead(error)) return deadCard()
      if (line) Object.assign(line, { textContent: failText(error), hidden: false })
      if (button) button.disabled = false
    }
  }

  /** Loading the page again would not do: the token is in its memory only, and the link would seem dead. */
  function waitingCard(error: unknown): void {
    const again = html`<button type="button" class="ghost">${t('boot.retry')}</button>`
    card(text('title'), html`${errorLine(failText(error))}${again}${toSignIn()}`)
    root.querySelector('button')?.addEventListener('click', () => void begin(), { once: true })
  }

  async function begin(): Promise<void> {
    try {
      // Whoever has a dead link learns it before typing a password. A mail scanner that opens a page uses nothing up.
      if (kind === 'invite' || kind === 'reset') await post('accounts/link', { kind, token })
      formCard()
    } catch (error) {
      if (isDead(error)) deadCard()
      else waitingCard(error)
    }
  }

  async function open(): Promise<void> {
    root.addEventListener('submit', (event) => {
      event.preventDefault()
      void submit(event.target as HTMLFormElement)
    })
    if (kind !== 'forgot' && !token) deadCard()
    else await begin()
  }

  return { open }
}
