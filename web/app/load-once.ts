import { t } from '../i18n.ts'

/** For parts of the program that are loaded later: replaces a network error by an explanation for the user. */
export async function explainLoadError<Part>(loading: Promise<Part>): Promise<Part> {
  try {
    return await loading
  } catch (cause) {
    throw new Error(t('pages.loadFailedHint'), { cause })
  }
}

/** Loads once for all callers. After a failure, the next call tries again. */
export function loadOnce<Loaded>(load: () => Promise<Loaded>): () => Promise<Loaded> {
  let loading: Promise<Loaded> | undefined
  return () => {
    loading ??= load().catch((error) => {
      loading = undefined
      throw error
    })
    return loading
  }
}
