/*
 * Starts and stops a local relay as the state of the device changes, and shows it in the top bar
 * and on the device page. Changes from the relay are gathered into one delayed redraw. The syncer
 * gets the relay before any session hook runs, and each render then checks whether this device
 * should take part.
 */
import { runsShop } from '../../../shared/schemas/role-rights.ts'
import type { ActionTable } from '../../client/client.ts'
import { createLocalRelay } from '../../device/relay/controller.ts'
import { relayChip, relaySection } from '../../device/relay/panel.ts'
import { html } from '../../ui/html.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'

/** Lets the tills of one room work together while the internet is down. */

const RENDER_DELAY_MS = 16

function startRelay({ client, syncer, platform, extensions }: Core, checkNews: () => void): ActionTable {
  const { page } = client
  const relay = createLocalRelay({
    ...(platform.page.defaultView && { win: platform.page.defaultView }),
    request: client.request,
    deviceId: () => client.envelope?.deviceId ?? '',
    syncer,
    now: () => Date.parse(client.now()),
    onChange: scheduleRender,
  })
  syncer.attachRelay(relay)

  let drawnState: unknown
  let isScheduled = false

  /** Redraws once for changes that arrive together, and not during a command. */
  function scheduleRender(): void {
    // With a timer pending, further changes are covered by it: three within 16 ms cause one
    // redraw.
    if (isScheduled) return
    isScheduled = true
    setTimeout(() => {
      isScheduled = false
      const { envelope } = client
      if (!envelope) return
      // Tries again after another delay for as long as a command runs, so the change isn't lost.
      if (page.busy) return scheduleRender()
      // Mode and writeId together tell whether anything visible changed. If both are the same as
      // at the last redraw, it is skipped, which also keeps a render from causing endless further
      // ones.
      const newState = `${relay.mode()} ${envelope.writeId}`
      if (newState === drawnState) return
      drawnState = newState
      checkNews()
      client.render()
    }, RENDER_DELAY_MS)
  }

  // Demo shops and sessions of a person instead of a device don't take part.
  const isEnrolledTill = () =>
    Boolean(client.envelope) && !client.envelope?.demo && client.envelope?.principal?.kind === 'device'

  extensions.add('session', {
    afterRender() {
      if (isEnrolledTill()) relay.start().catch(console.error)
      else void relay.stop()
    },
    stop: () => void relay.stop(),
  })
  extensions.add('topBar', () => relay.available() && html`<span data-relay-chip-slot>${relayChip(relay)}</span>`)
  extensions.add('device', () =>
    isEnrolledTill()
      ? relaySection(relay, {
          canDesignate: runsShop(client.role()),
          deviceId: client.envelope?.deviceId ?? '',
        })
      : null,
  )

  return {
    async 'relay-designate'({ dataset }) {
      const { deviceId = null } = client.envelope ?? {}
      const { currentGrant } = page
      // The grant is sent only if it belongs to the person acting now, and otherwise the request
      // goes without proof.
      const proof = currentGrant?.staffId === client.actor() ? currentGrant : null
      await relay.designate(
        dataset.id === 'this' ? deviceId : null,
        proof ? { staffId: proof.staffId, grant: proof.grant } : {},
      )
      client.render()
    },
  }
}

export const relay: Subject = (core, { news }) => [{ actions: startRelay(core, news.showAnswers) }]
