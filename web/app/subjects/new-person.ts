import type { EditOptions } from '../../catalogue/entity-forms.ts'
import type { Client } from '../../client/client.ts'

/** Opens the office's form for a customer or member, whose code is loaded on demand. */
export async function openPersonForm(
  client: Client,
  entity: 'customers' | 'staff',
  options: EditOptions,
): Promise<void> {
  const [{ createEntityForms }, { createPeopleForms }] = await Promise.all([
    import('../../catalogue/entity-forms.ts'),
    import('../../catalogue/people-forms.ts'),
  ])
  const forms = createPeopleForms(client, { accessRows: () => [] })
  createEntityForms(client, forms).editEntity(entity, undefined, options)
}
