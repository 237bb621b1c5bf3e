import '../ui/styles/index.css'
import { deviceLanguage, isLanguage, loadMissingTexts, setLanguage } from '../i18n.ts'
import { createAccountPage, createPost } from './account-pages.ts'

/** Starts the public account page that the root element's `data-account-page` names. */

const url = new URL(location.href)
const token = url.searchParams.get('t') ?? ''
const requestedLanguage = url.searchParams.get('lang')
const language = isLanguage(requestedLanguage) ? requestedLanguage : null
// The token opens an account, so it must not stay in the address or the history, where others can read it.
if (token) history.replaceState(null, '', `${url.pathname}${language ? `?lang=${language}` : ''}`)
const loadingTexts = loadMissingTexts(setLanguage(language ?? deviceLanguage()))

const root = document.getElementById('app') as HTMLElement
const post = createPost(location.href, (...request) => fetch(...request))
const signInUrl = new URL('../?mode=console', location.href).href
void Promise.resolve(loadingTexts).then(() => createAccountPage({ root, token, post, signInUrl }).open())
