import type { EditOptions } from '../../catalogue/entity-forms.ts'
import type { Client } from '../../client/client.ts'

/** The office's own form of a person, which comes when somebody asks for it. */
export async function newPerson(client: Client, entity: 'customers' | 'staff', options: EditOptions): Promise<void> {
  const [{ createEntityForms }, { createPeopleForms }] = await Promise.all([
    import('../../catalogue/entity-forms.ts'),
    import('../../catalogue/people-forms.ts'),
  ])
  const forms = createPeopleForms(client, { accessRows: () => [] })
  createEntityForms(client, forms).editEntity(entity, undefined, options)
}
