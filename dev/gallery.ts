// Everything that screens are made of, with sample content. `?show=till` shows one frame alone, `&lang=id` a language.
import '../web/ui/styles/index.css'
import { setLanguage } from '../web/i18n.ts'
import { fill, html, type Markup } from '../web/ui/html.ts'
import { installKit } from '../web/ui/money-field.ts'
import { kit } from './gallery.kit.ts'
import { kitchen, lock, overview, settings } from './gallery.pages.ts'
import { checkoutSheet, dialog, editorSheet, quickSheet, receiptSheet, till, toasts } from './gallery.till.ts'

interface Frame {
  page: () => Markup
  sheet?: () => Markup
  notices?: () => Markup
}

const FRAMES: Record<string, Frame> = {
  kit: { page: kit },
  till: { page: () => till('normal') },
  'till-list': { page: () => till('list') },
  'till-compact': { page: () => till('compact') },
  'till-ticket': { page: () => till('compact', { expanded: true }) },
  'till-empty': { page: () => till('normal', { empty: true }) },
  'till-focus': { page: () => till('normal', { layout: 'till-focus' }) },
  checkout: { page: () => till('compact'), sheet: checkoutSheet },
  receipt: { page: () => till('compact'), sheet: receiptSheet },
  editor: { page: settings, sheet: editorSheet },
  sheet: { page: () => till('compact'), sheet: quickSheet },
  dialog: { page: () => till('compact'), sheet: dialog },
  lock: { page: lock },
  kitchen: { page: kitchen },
  overview: { page: overview },
  drawer: { page: () => overview('nav-open') },
  offline: { page: () => overview('is-offline') },
  settings: { page: settings, notices: toasts },
}

const asked = new URLSearchParams(location.search)
const shown = asked.get('show')
const frame = FRAMES[shown ?? 'kit']
setLanguage(asked.get('lang') ?? 'en')
installKit()

const put = (id: string, markup: Markup | undefined) => fill(document.getElementById(id) as Element, markup ?? html``)
const links = Object.keys(FRAMES).map((name) => html`<a class="chip" href="?show=${name}">${name}</a>`)
const list = html`<nav class="chips" style="padding:1rem;margin:0">${links}</nav>`
put('app', html`${!(shown && frame) && list}${frame?.page()}`)
put('modal-root', frame?.sheet?.())
put('toasts', frame?.notices?.())
