/*
 * Builds the markup for pairing customer displays: a section with the button and any valid code,
 * then the list of paired displays. It keeps no state and adds no listeners. Buttons carry their
 * action in `data-display-action`, and a revoke button also has the display's id in `data-id`, so
 * a click can be matched from the attributes alone.
 */
import { formatDate, t } from '../../i18n.ts'
import { fieldGroup } from '../../ui/fields.ts'
import { type Attributes, attributes, html, type Markup } from '../../ui/html.ts'
import { uiIcon } from '../../ui/icons.ts'
import { listGroup, listRow, statusLine } from '../../ui/kit.ts'
import { qrSvg } from '../../ui/qr.ts'
import { notice } from '../../ui/states.ts'

/** Shows the paired displays of this till, and a code for another one. */

export interface Pairing {
  code: string
  /** ISO instant. */
  expiresAt: string
  /** The shop server's address for other devices. */
  server?: string
}

export interface PairedDisplay {
  id: string
  name: string
  lastSeen: string
  online: boolean
}

/**
 * `url` is what the QR code holds. If `pairing` is null, the button offers to pair a display
 * instead of asking for a new code.
 */
interface PanelView {
  displays: readonly PairedDisplay[]
  /** A code that is still valid. */
  pairing: (Pairing & { url: string }) | null
}

const TIME = { hour: '2-digit', minute: '2-digit' } as const

const button = (label: string, action: string, kind: string, attrs?: Attributes) =>
  html`<button type="button" class="${kind}" data-display-action="${action}" ${attributes(attrs)}>${label}</button>`

/**
 * The QR code gets the whole `url`, but the hint shows only what precedes `#`, because there the
 * code is typed by hand. A space after three characters makes it easier to copy: ABC2345 reads ABC
 * 2345.
 */
const pairingCode = ({ code, expiresAt, url }: NonNullable<PanelView['pairing']>): Markup =>
  html`<div class="enroll-screen stack">
    ${qrSvg(url, { label: t('display.code'), className: 'enroll-qr-image' })}
    <p class="muted">${t('display.code')}</p>
    <p class="enroll-typed">${code.slice(0, 3)} ${code.slice(3)}</p>
    <p class="muted">${t('display.scanHint', { url: url.split('#')[0] })}</p>
    <p class="muted">${t('display.expires', { time: formatDate(expiresAt, TIME) })}</p>
  </div>`

/**
 * The revoke button's label includes the display's name, so that a screen reader can tell the
 * buttons of several rows apart.
 */
const displayRow = ({ id, name, lastSeen, online }: PairedDisplay): Markup =>
  listRow({
    leading: uiIcon('display'),
    title: name,
    subtitle: html`${t('display.lastSeen', { time: formatDate(lastSeen) })} ${statusLine(t(online ? 'display.online' : 'display.offline'), online ? 'ok' : 'warn')}`,
    trailing: button(t('display.revoke'), 'revoke', 'text-button danger', {
      'data-id': id,
      'aria-label': `${t('display.revoke')}: ${name}`,
    }),
  })

/** `view` is null without a server, which pairing needs. */
export function displayPanel(view: PanelView | null): Markup {
  if (!view) return fieldGroup(t('display.title'), notice(t('display.demo')))
  const { displays, pairing } = view
  const list = displays.length ? listGroup(displays.map(displayRow)) : html`<p class="muted">${t('display.none')}</p>`
  const refresh = button(t('display.refresh'), 'refresh', 'text-button')
  return html`<div class="display-panel" data-display-panel>
    ${fieldGroup(
      t('display.title'),
      html`${pairing && pairingCode(pairing)}${button(t(pairing ? 'display.newCode' : 'display.pair'), 'pair', 'primary')}`,
      { help: t('display.help') },
    )}
    ${fieldGroup(t('display.paired'), html`${list}${refresh}`)}
  </div>`
}
