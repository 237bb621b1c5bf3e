import { t } from '../i18n.ts'

/** A part of the program that comes as a file of its own; whoever asked for it is told what to do when it doesn't. */
export async function latePart<Part>(coming: Promise<Part>): Promise<Part> {
  try {
    return await coming
  } catch (cause) {
    throw new Error(t('pages.loadFailedHint'), { cause })
  }
}

/** Brings something once for all who ask. After a failure the next one to ask tries again: the network may be back. */
export function broughtOnce<Brought>(bring: () => Promise<Brought>): () => Promise<Brought> {
  let coming: Promise<Brought> | undefined
  return () => {
    coming ??= bring().catch((error) => {
      coming = undefined
      throw error
    })
    return coming
  }
}
