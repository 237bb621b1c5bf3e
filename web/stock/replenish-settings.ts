/*
 * Lists the active stores with their source of goods, and the suppliers with their lead time, and
 * opens a sheet to edit one of them. A row carries an action and an id; the action finds the
 * record, fills the sheet from it and hands over a submit function. Both submit functions turn the
 * form into a set of changes and pass it to `save`, which stores it and then finishes the sheet.
 */
import { findById, isActive, type PlainObject } from '../../shared/core/validate.ts'
import type { Supplier } from '../../shared/schemas/people.ts'
import { REPLENISH_METHODS, STORE_KINDS, type Store } from '../../shared/schemas/stores.ts'
import { REPLENISH_DEFAULTS } from '../../shared/stock/replenish.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { saveEntity } from '../shell/entities.ts'
import { FieldError } from '../shell/form-check.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, html, joinFacts } from '../ui/html.ts'
import { listGroup, listRow } from '../ui/kit.ts'

/** Settings for restocking: the source of each store, and the lead time of each supplier. */

const MAX_LEAD_TIME = 120

export function createReplenishSettings(client: Pick<Client, 'state' | 'command' | 'roleId' | OpensSheets>) {
  const activeStores = () => client.state.stores.filter(isActive)

  function replenishSettings(): Content {
    const { stores, suppliers } = client.state
    const storeRows = activeStores().map(({ id, name, kind = 'shop', replenishFrom, replenishMethod = 'sales' }) => {
      // Searches the closed stores too, so that a source which was closed later still shows its
      // name. If no store is found, its id is shown.
      const source = findById(stores, replenishFrom)
      const from = replenishFrom && t('rp.fromStore', { store: source?.name ?? replenishFrom })
      const subtitle = joinFacts([t(`rp.kind.${kind}`), from, replenishFrom && t(`rp.method.${replenishMethod}`)])
      return listRow({ title: name || id, subtitle, action: 'rp-store-edit', id })
    })
    const supplierRows = suppliers.map(
      ({ id, name, leadTimeDays: days = REPLENISH_DEFAULTS.leadTimeDays, orderNote }) =>
        listRow({
          title: name || id,
          subtitle: joinFacts([t('rp.leadTime', { days }), orderNote]),
          action: 'rp-supplier-edit',
          id,
        }),
    )
    return [
      fieldGroup(t('rp.settings.shops'), listGroup(storeRows), { help: t('rp.settings.shopsHelp') }),
      supplierRows.length > 0 &&
        fieldGroup(t('rp.settings.suppliers'), listGroup(supplierRows), { help: t('rp.settings.suppliersHelp') }),
    ]
  }

  // The message and the end of the sheet wait for `saveEntity`. If that rejects, `finishSheet`
  // doesn't run.
  async function save(entity: 'stores' | 'suppliers', stored: Store | Supplier, changes: PlainObject): Promise<void> {
    await saveEntity(client, entity, stored, { id: stored.id, ...changes })
    finishSheet(client, t('settings.applied'))
  }

  function editStore(id: string | undefined): void {
    const store = findById(client.state.stores, id)
    if (!store) return
    const { kind = 'shop', replenishFrom = '', replenishMethod = REPLENISH_DEFAULTS.method } = store
    // The store itself is left out, so that it can't be chosen as its own source.
    const sources = activeStores().filter((candidate) => candidate.id !== store.id)
    const kinds = STORE_KINDS.map((storeKind) => ({ id: storeKind, name: t(`rp.kind.${storeKind}`) }))
    const methods = REPLENISH_METHODS.map((refillMethod) => ({
      id: refillMethod,
      name: t(`rp.method.${refillMethod}`),
    }))
    const body = html`${field('kind', t('rp.kind'), kind, 'select', { options: kinds, help: t('rp.kind.help') })}${field(
      'replenishFrom',
      t('rp.source'),
      replenishFrom,
      'select',
      { options: [{ id: '', name: t('common.none') }, ...sources], help: t('rp.sourceHelp') },
    )}${field('replenishMethod', t('rp.method'), replenishMethod, 'select', { options: methods, help: t('rp.methodHelp') })}`

    function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      // The choice for no source has an empty id, which becomes null here. The method then becomes
      // null as well, since `null && …` gives null, so no method is stored without a source.
      const source = values.replenishFrom || null
      // The cast is needed because TypeScript doesn't carry the check of the early return into a
      // function declaration, which is hoisted.
      return save('stores', store as Store, {
        kind: values.kind,
        replenishFrom: source,
        replenishMethod: source && values.replenishMethod,
      })
    }
    client.showModal(store.name || store.id, body, submit, { name: 'replenish-store' })
  }

  function editSupplier(id: string | undefined): void {
    const supplier = findById(client.state.suppliers, id)
    if (!supplier) return
    // A supplier without a lead time gets the default in the box. Saving the sheet unchanged
    // therefore stores that number with the supplier.
    const { leadTimeDays = REPLENISH_DEFAULTS.leadTimeDays, orderNote = '' } = supplier
    const body = html`${field('leadTimeDays', t('rp.leadTimeField'), leadTimeDays, 'number', {
      min: 0,
      max: MAX_LEAD_TIME,
      step: 1,
      help: t('rp.leadTimeHelp'),
    })}${field('orderNote', t('rp.orderNote'), orderNote, 'textarea', { full: true, help: t('rp.orderNoteHelp') })}`

    async function submit(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      // An empty field is refused, and doesn't count as 0.
      const days = Number(values.leadTimeDays || Number.NaN)
      // Both limits are included: 0 and 120 pass, while -1, 2.5, 121 and NaN are refused. The
      // error names the field it belongs to.
      if (!Number.isInteger(days) || days < 0 || days > MAX_LEAD_TIME) {
        throw new FieldError('leadTimeDays', t('rp.err.leadTime'))
      }
      // A note that consists of spaces is trimmed to an empty text and stored as null.
      const note = String(values.orderNote).trim() || null
      await save('suppliers', supplier as Supplier, { leadTimeDays: days, orderNote: note })
    }
    client.showModal(supplier.name || supplier.id, body, submit, { name: 'replenish-supplier' })
  }

  const actions: ActionTable = {
    'rp-store-edit': ({ dataset }) => editStore(dataset.id),
    'rp-supplier-edit': ({ dataset }) => editSupplier(dataset.id),
  }
  return { replenishSettings, actions }
}
