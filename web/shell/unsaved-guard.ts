import type { Action, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { html } from '../ui/html.ts'
import { type FieldElement, isEdited } from '../ui/typed-fields.ts'

/** Switches that apply at once need no saving. */
const isUnsaved = (field: FieldElement) =>
  field.name !== '' && field.dataset.settingsApply === undefined && isEdited(field)

const findSettingsForm = (page: Document) => page.querySelector<HTMLFormElement>('form[data-settings-form]')
const hasUnsavedFields = (form: HTMLFormElement | null): form is HTMLFormElement =>
  ([...(form?.elements ?? [])] as FieldElement[]).some(isUnsaved)

/** True if a page has typed text, outside of sheets, that a reload would lose. */
export const hasUnsavedPage = (page: Document): boolean =>
  hasUnsavedFields(findSettingsForm(page)) || [...page.querySelectorAll<FieldElement>('[data-restock]')].some(isEdited)

type GuardClient = Pick<Client, 'showModal' | 'closeModal'>

/** Asks before the changes in a form are lost. Returns true if `proceed` has to wait for the answer. */
export function asksToDiscard(client: GuardClient, form: HTMLFormElement | null, proceed: () => unknown): boolean {
  if (!hasUnsavedFields(form)) return false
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

export const createUnsavedGuard = (client: GuardClient, page: Document) => (proceed: () => unknown) =>
  asksToDiscard(client, findSettingsForm(page), proceed)

/** An action that opens another sheet from a form, where somebody may have changed something. */
export const opensFromForm =
  (client: GuardClient, open: (id: string) => unknown): Action =>
  (button) => {
    const proceed = () => open(button.dataset.id ?? '')
    return asksToDiscard(client, button.closest('form'), proceed) || proceed()
  }
