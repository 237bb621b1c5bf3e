/*
 * Builds the groups for payment proofs and handles their edits: a photo switch for each active
 * payment method, the active store's tags, and switches for a few example tags. Drawing reads the
 * state afresh through `tags()`, and each edit of the tags works out a complete new list that ends
 * in `saveTags`. The sheet and the delete button then redraw and confirm through `showApplied`,
 * while the switches run their work through `applyAtOnce`.
 */
import { findById, isActive } from '../../shared/core/validate.ts'
import { PROOF_TAG_LENGTH_MAX, proofRequiredOf, storeProofTags } from '../../shared/payments/proofs.ts'
import { STORE_PROOF_TAGS_MAX } from '../../shared/schemas/stores.ts'
import type { Client } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import type { Content, Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import { type AtOnceClient, applyAtOnce } from './apply-at-once.ts'

/** Settings for proofs of payment: the methods that need a photo, and the shop's tags. */

const EXAMPLE_TAGS = ['transfer', 'edc', 'check', 'verified'] as const

type ProofClient = AtOnceClient & Pick<Client, 'state' | 'page' | 'command' | 'showModal' | 'closeModal'>

export function createProofSettings(client: ProofClient) {
  // A function and not a value, so each call sees the tags of that moment. The save in
  // `openTagSheet` relies on this, as it can run long after the sheet opened.
  const tags = () => storeProofTags(client.state, client.page.activeStore)

  function photoGroup(): Markup {
    // Inactive methods get no switch, so their choice is neither shown nor changed here.
    const methods = client.state.paymentMethods.filter(isActive)
    const rows = methods.map((method) =>
      switchRow({
        label: method.name || method.id,
        help: t('payrev.settings.photoHelp'),
        checked: proofRequiredOf(method),
        attrs: { 'data-proof-method': method.id },
      }),
    )
    const attrs = { 'data-proof-methods': true }
    return fieldGroup(t('payrev.settings.photo'), rows, { help: t('payrev.settings.photoIntro'), attrs })
  }

  function tagRow(name: string): Markup {
    const button = (label: string, action: string, danger = false) =>
      textButton(label, action, { id: name, small: true, danger })
    return listRow({
      className: 'with-actions',
      title: name,
      trailing: [button(t('common.edit'), 'proof-tag'), button(t('common.delete'), 'proof-tag-delete', true)],
    })
  }

  function tagGroups(): Markup[] {
    const addRow = listRow({
      leading: uiIcon('plus'),
      title: t('payrev.settings.tagAdd'),
      action: 'proof-tag',
      chevron: false,
    })
    const emptyRow = !tags().length && listRow({ title: t('payrev.settings.tagsEmpty'), className: 'is-muted' })
    // The translated name is what is stored and compared, not the key. A switch is on only if the
    // store has the tag in the wording of the current language.
    const examples = EXAMPLE_TAGS.map((key) => {
      const name = t(`payrev.example.${key}`)
      return switchRow({ label: name, checked: tags().includes(name), attrs: { 'data-proof-example': name } })
    })
    return [
      fieldGroup(t('payrev.settings.tags'), listGroup([emptyRow, tags().map(tagRow), addRow]), {
        help: t('payrev.settings.tagsHelp'),
        attrs: { 'data-proof-tags': true },
      }),
      fieldGroup(t('payrev.settings.examples'), examples, {
        help: t('payrev.settings.examplesHelp'),
        attrs: { 'data-proof-examples': true },
      }),
    ]
  }

  // Sends the whole list, so callers pass all tags and not just the new one. It throws before
  // sending if the active store is unknown or the list is too long; exactly `STORE_PROOF_TAGS_MAX`
  // tags still pass.
  async function saveTags(proofTags: string[]): Promise<void> {
    const store = findById(client.state.stores, client.page.activeStore)
    if (!store) throw new Error(t('error.UNKNOWN_REFERENCE', { detail: client.page.activeStore }))
    if (proofTags.length > STORE_PROOF_TAGS_MAX) {
      throw new Error(t('payrev.settings.tagLimit', { max: STORE_PROOF_TAGS_MAX }))
    }
    await client.command('entity.upsert', { id: store.id, proofTags }, { entity: 'stores' })
  }

  function showApplied(): void {
    client.render()
    client.toast(t('settings.applied'))
  }

  /** Edits the tag, or adds one if there is no `oldName`. */
  function openTagSheet(oldName: string | undefined): void {
    // Each check throws before `saveTags`, and the sheet is closed only after the command was
    // awaited, so a refused name or a failed command doesn't reach `closeModal`.
    const save = async (form: HTMLFormElement) => {
      const name = requiredText(form, 'tag', 'payrev.settings.tagEmpty')
      if (name.length > PROOF_TAG_LENGTH_MAX) {
        throw new FieldError('tag', t('payrev.settings.tagLong', { max: PROOF_TAG_LENGTH_MAX }))
      }
      // Saving a tag under its own name is no duplicate. The comparison is exact, so two spellings
      // that differ in case count as two tags.
      if (name !== oldName && tags().includes(name)) throw new FieldError('tag', t('payrev.settings.tagDuplicate'))
      // Somebody else may have deleted it since the sheet opened.
      const exists = oldName !== undefined && tags().includes(oldName)
      // A renamed tag keeps its place: [a, b, c] with b renamed to x gives [a, x, c]. If b is gone
      // by now, x goes to the end, as a new tag does: [a, c, x].
      await saveTags(exists ? tags().map((tag) => (tag === oldName ? name : tag)) : [...tags(), name])
      client.closeModal()
      showApplied()
    }
    const body = field('tag', t('payrev.settings.tagName'), oldName, 'text', { required: true, full: true })
    client.showModal(t(oldName ? 'payrev.settings.tagEdit' : 'payrev.settings.tagAdd'), body, save, {
      name: 'proof-tag',
    })
  }

  // Drops every copy of the name. An undefined or unknown name removes nothing.
  const tagsWithout = (name: string | undefined) => tags().filter((tag) => tag !== name)

  async function deleteTag(name: string | undefined): Promise<void> {
    await saveTags(tagsWithout(name))
    showApplied()
  }

  const toggleExampleTag = (control: HTMLInputElement): Promise<void> =>
    applyAtOnce(client, control, ({ checked }) => {
      const name = control.dataset.proofExample ?? ''
      // Taking the name out before appending it prevents a double entry: switching on a in [a, b]
      // gives [b, a], not [a, b, a].
      return saveTags(checked ? [...tagsWithout(name), name] : tagsWithout(name))
    })

  const togglePhotoRequired = (control: HTMLInputElement): Promise<void> =>
    applyAtOnce(client, control, ({ checked }) => {
      const proofPhoto = checked ? 'required' : 'optional'
      return client.command(
        'entity.upsert',
        { id: control.dataset.proofMethod ?? '', proofPhoto },
        { entity: 'paymentMethods' },
      )
    })

  // The selectors and action names must match the attributes and actions set in `photoGroup`,
  // `tagRow` and `tagGroups`, or a control no longer reaches its handler.
  return {
    proofGroups: (): Content => [photoGroup(), tagGroups()],
    actions: {
      'proof-tag': ({ dataset }) => openTagSheet(dataset.id),
      'proof-tag-delete': ({ dataset }) => deleteTag(dataset.id),
    },
    change: [
      { in: 'page:settings', on: '[data-proof-method]', run: togglePhotoRequired },
      { in: 'page:settings', on: '[data-proof-example]', run: toggleExampleTag },
    ],
  } satisfies Screen & Record<string, unknown>
}
