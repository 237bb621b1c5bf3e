import { runsShop } from '../../../shared/schemas/role-rights.ts'
import type { ActionTable } from '../../client/client.ts'
import { createLocalRelay } from '../../device/relay/controller.ts'
import { relayChip, relaySection } from '../../device/relay/panel.ts'
import { html } from '../../ui/html.ts'
import type { Core } from '../core.ts'
import type { Subject } from './subject.ts'

/** The tills of one room, which go on together while the internet is away. */

const SOON = 16

function follow({ client, syncer, platform, adds }: Core, news: () => void): ActionTable {
  const { page } = client
  const relay = createLocalRelay({
    ...(platform.page.defaultView && { win: platform.page.defaultView }),
    request: client.request,
    deviceId: () => client.envelope?.deviceId ?? '',
    syncer,
    now: () => Date.parse(client.now()),
    onChange: changed,
  })
  syncer.attachRelay(relay)

  let shown: unknown
  let due = false

  /** One drawing for all that arrives at once, and none while somebody waits for their own step. */
  function changed(): void {
    if (due) return
    due = true
    setTimeout(() => {
      due = false
      const { envelope } = client
      if (!envelope) return
      if (page.busy) return changed()
      const seen = `${relay.mode()} ${envelope.writeId}`
      if (seen === shown) return
      shown = seen
      news()
      client.render()
    }, SOON)
  }

  const isShop = () =>
    Boolean(client.envelope) && !client.envelope?.demo && client.envelope?.principal?.kind === 'device'

  adds.add('session', {
    shown() {
      if (isShop()) relay.start().catch(console.error)
      else void relay.stop()
    },
    stop: () => void relay.stop(),
  })
  adds.add('topBar', () => relay.available() && html`<span data-relay-chip-slot>${relayChip(relay)}</span>`)
  adds.add('device', () =>
    isShop()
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
      const proof = currentGrant?.staffId === client.actor() ? currentGrant : null
      await relay.designate(
        dataset.id === 'this' ? deviceId : null,
        proof ? { staffId: proof.staffId, grant: proof.grant } : {},
      )
      client.render()
    },
  }
}

export const relay: Subject = {
  atOnce: (core, { news }) => [{ actions: follow(core, news.check) }],
}
