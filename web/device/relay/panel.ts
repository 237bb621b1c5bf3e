/*
 * Builds two read-only views of the relay from its current mode and status: a small chip, and a
 * settings section with rows that depend on the till's role. Both return null if no relay is
 * available. Nothing is kept here, so a caller renders again to show a change.
 */
import { t } from '../../i18n.ts'
import { fieldGroup } from '../../ui/fields.ts'
import { type Content, html } from '../../ui/html.ts'
import { listGroup, listRow, statusLine } from '../../ui/kit.ts'
import type { LocalRelay } from './controller.ts'

/** Shows the relay's state in the top bar and in the settings. */

const SIGNS = { relay: '⌂', cloud: '☁', alone: '✕' } as const
const TONES = { relay: 'ok', cloud: 'warn', alone: 'error', off: 'warn' } as const

type Shown = Pick<LocalRelay, 'available' | 'mode' | 'status'>

export function relayChip(relay: Pick<Shown, 'available' | 'mode'>): Content {
  const mode = relay.mode()
  // The check for 'off' has to stay before the template, because `SIGNS` has no entry for that
  // mode.
  if (!relay.available() || mode === 'off') return null
  return html`<span class="pill relay-chip is-${mode}" data-relay-mode="${mode}" role="status" title="${t(`relay.help.${mode}`)}"><i aria-hidden="true">${SIGNS[mode]}</i> <span>${t(`relay.mode.${mode}`)}</span></span>`
}

export function relaySection(
  relay: Shown,
  { canDesignate, deviceId }: { canDesignate: boolean; deviceId: string },
): Content {
  if (!relay.available()) return null
  // `lseq` falls back to `lastLseq` only if it is undefined: a status with `lastLseq` 7 and no
  // `lseq` shows 7, while an `lseq` of 0 shows 0.
  const { mode, role, hub, lastLseq, lseq = lastLseq, peers = [] } = relay.status()
  const isHub = role === 'hub'
  const rows = [
    listRow({
      title: t('relay.title'),
      subtitle: t(`relay.help.${mode}`),
      trailing: statusLine(t(`relay.mode.${mode}`), TONES[mode]),
    }),
    listRow({ title: t('relay.hub'), subtitle: hub === deviceId ? t('relay.hubThis') : hub || t('relay.hubNone') }),
    role !== 'off' && listRow({ title: t('relay.sequence'), trailing: html`<b data-relay-lseq>${lseq}</b>` }),
    isHub && listRow({ title: t('relay.devices'), trailing: html`<b>${peers.length}</b>` }),
    canDesignate && isHub && listRow({ title: t('relay.undesignate'), action: 'relay-designate', id: 'none' }),
    canDesignate &&
      !isHub &&
      listRow({
        title: t('relay.designate'),
        subtitle: t('relay.designateHelp'),
        action: 'relay-designate',
        id: 'this',
      }),
  ]
  return html`<div data-relay-section>${fieldGroup(t('relay.title'), listGroup(rows))}</div>`
}
