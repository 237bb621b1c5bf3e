import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { type FieldElement, isTyped } from '../ui/typed-fields.ts'

/** A switch that applies at once waits for no Save. */
const isUnsaved = (field: FieldElement) =>
  field.name !== '' && field.dataset.settingsApply === undefined && isTyped(field)

/** Asks before a page of the settings is left whose text was never saved; true when the way on has to wait. */
export function createUnsavedGuard(client: Pick<Client, 'showModal' | 'closeModal'>, page: Document) {
  return function guardSettings(proceed: () => unknown): boolean {
    const form = page.querySelector<HTMLFormElement>('form[data-settings-form]')
    if (!form || !([...form.elements] as FieldElement[]).some(isUnsaved)) return false
    const discard = () => {
      form.reset()
      client.closeModal()
      return proceed()
    }
    client.showModal(t('settings.discardTitle'), html`<p>${t('settings.discardBody')}</p>`, discard, {
      kind: 'dialog',
      danger: true,
      submit: t('settings.discard'),
      cancel: t('settings.keepEditing'),
    })
    return true
  }
}
