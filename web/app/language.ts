/*
 * Works out which language the texts are shown in and puts it into effect. No choice is kept here:
 * `effectiveLanguage` reads the workspace and the lock afresh on each call, and `applyLanguage`
 * hands the result to the texts and the window title. Choosing a language only changes what is
 * stored and then asks for a redraw.
 */
import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import type { FieldListener } from '../client/screen.ts'
import {
  deviceLanguage,
  isLanguage,
  type Language,
  loadMissingTexts,
  saveDeviceLanguage,
  setLanguage,
  t,
} from '../i18n.ts'

/** Uses the language of the signed-in member, or else the device's. */

interface LanguageDeps {
  document: Document
  locked(): boolean
}

export function createLanguage(client: Pick<Client, 'envelope' | 'persist' | 'render'>, deps: LanguageDeps) {
  /** @public */
  function effectiveLanguage(): Language {
    const { envelope } = client
    // Behind the lock screen no member counts, even if the workspace still names one.
    if (!envelope || deps.locked()) return deviceLanguage()
    const memberLanguage = findById(envelope.state.staff, envelope.sessionLanguageStaff)?.language
    return isLanguage(memberLanguage) ? memberLanguage : deviceLanguage()
  }

  function applyLanguage(): Language {
    const language = setLanguage(effectiveLanguage())
    // The page may be drawn before its texts have arrived, so it is drawn again once they have. A
    // failed load is only logged.
    loadMissingTexts(language)?.then(client.render, console.error)
    const title = t('app.title')
    if (deps.document.title !== title) deps.document.title = title
    return language
  }

  /** Changes the device's language. It is used at once, even if the signed-in member has another one. */
  async function chooseDeviceLanguage(language: string): Promise<void> {
    if (!isLanguage(language)) return
    saveDeviceLanguage(language)
    // `effectiveLanguage` prefers the member named here to the device, so the choice would not
    // show until this is null.
    if (client.envelope?.sessionLanguageStaff) {
      await client.persist((envelope) => ({ ...envelope, sessionLanguageStaff: null }))
    }
    client.render()
  }

  const change: readonly FieldListener[] = [
    { in: 'anywhere', on: '[data-language-select]', run: (field) => chooseDeviceLanguage(field.value) },
  ]

  return { effectiveLanguage, applyLanguage, chooseDeviceLanguage, change }
}
