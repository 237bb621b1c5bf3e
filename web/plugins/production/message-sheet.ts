/*
 * Opens a sheet in which staff write a message and tick the stations that get it. The target is
 * fixed when the sheet opens; the text and stations are read on submit. The command must succeed
 * before the sheet closes and the slips are announced and printed.
 */
import { findById } from '../../../shared/core/validate.ts'
import { prepStations } from '../../../shared/plugins/production/routing.ts'
import { MAX_MESSAGE } from '../../../shared/plugins/production/slip-commands.ts'
import type { ClientCommand } from '../../../shared/state/command.ts'
import type { Client } from '../../client/client.ts'
import { type TextKey, t } from '../../i18n.ts'
import { stationName } from '../../kitchen/slip-words.ts'
import { field, switchRow } from '../../ui/fields.ts'
import { checkedValues, formText } from '../../ui/forms.ts'
import { html } from '../../ui/html.ts'

/** Messages to the kitchen, such as "Table 7 is in a hurry". */

export function createMessageSheet(
  client: Pick<Client, 'state' | 'page' | 'command' | 'showModal' | 'closeModal'>,
  notifyAndPrint: (command: ClientCommand, text: TextKey) => void,
) {
  return function openMessage(ticketId: string): void {
    const { state, page } = client
    // A ticket that isn't in the state can't be named, so the message then goes out for the active
    // store.
    const target = findById(state.tickets, ticketId) ? { ticketId } : { storeId: page.activeStore }
    const text = field('text', t('plugin.production.message.text'), '', 'textarea', {
      full: true,
      required: true,
      attrs: { maxlength: MAX_MESSAGE },
    })
    // The first station is ticked beforehand; the value of each switch is the station's id, which
    // submit collects.
    const stations = prepStations(state).map(({ id }, index) =>
      switchRow({
        label: stationName(state, id),
        name: 'station',
        id: `station-${index}`,
        checked: index === 0,
        attrs: { value: id },
      }),
    )

    async function submit(form: HTMLFormElement): Promise<void> {
      // Cuts the text to the same limit as the field's maxlength.
      const message = formText(form, 'text').slice(0, MAX_MESSAGE)
      const stationIds = checkedValues(form, 'station')
      const command = await client.command('production.message', { ...target, stationIds, text: message })
      // Reached only if the command succeeds: after a refusal the sheet stays open and keeps the
      // text.
      client.closeModal()
      notifyAndPrint(command, 'plugin.production.message.done')
    }
    client.showModal(t('plugin.production.message.open'), html`${text}<div class="holds">${stations}</div>`, submit, {
      kind: 'sheet',
      cta: true,
      submit: t('plugin.production.message.submit'),
      name: 'production-message',
      autofocus: true,
    })
  }
}
