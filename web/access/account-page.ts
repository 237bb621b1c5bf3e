import '../ui/styles/index.css'
import { deviceLanguage, isLanguage, setLanguage, textsComing } from '../i18n.ts'
import { createAccountPage, createPost } from './account-pages.ts'

/** Starts one of the public account pages; which one, its root element says. */

const address = new URL(location.href)
const token = address.searchParams.get('t') ?? ''
const asked = address.searchParams.get('lang')
const language = isLanguage(asked) ? asked : null
// The token opens an account: it must not stay where others read it, in the address or the history.
if (token) history.replaceState(null, '', `${address.pathname}${language ? `?lang=${language}` : ''}`)
const texts = textsComing(setLanguage(language ?? deviceLanguage()))

const root = document.getElementById('app') as HTMLElement
const post = createPost(location.href, (...request) => fetch(...request))
const home = new URL('../?mode=console', location.href).href
void Promise.resolve(texts).then(() => createAccountPage({ root, token, post, home }).open())
