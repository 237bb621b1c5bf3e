/*
 * Ends one chooser with `change` and a photo, the other with `cancel` and no files: both must
 * settle the promise and remove the hidden field, so a cancelled choice gives null instead of
 * waiting forever.
 */
import { expect, test } from 'vitest'
import { fire, pageWith } from '../ui/fake-page.ts'
import { pickFile } from './files.ts'

test.each(['change', 'cancel'])(
  'the hidden field of a file chooser stays in the page until its "%s" event',
  async (end) => {
    const page = pageWith()
    const photo = new File([], 'photo.jpg')
    const chosen = pickFile(page, 'image/*')
    const field = page.querySelector('input') as HTMLInputElement
    expect([field.type, field.accept, field.hidden]).toEqual(['file', 'image/*', true])
    Object.defineProperty(field, 'files', { value: end === 'change' ? [photo] : [] })
    fire(field, end)
    expect(await chosen).toBe(end === 'change' ? photo : null)
    expect(page.querySelector('input')).toBe(null)
  },
)
