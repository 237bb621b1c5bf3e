import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { type FieldElement, isEdited } from '../ui/typed-fields.ts'

/** Switches that apply at once need no saving. */
const isUnsaved = (field: FieldElement) =>
  field.name !== '' && field.dataset.settingsApply === undefined && isEdited(field)

/** Asks before unsaved settings are left. Returns true if navigation has to wait for the answer. */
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
