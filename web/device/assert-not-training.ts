import { failure } from './failure.ts'

/** Throws during training, whose messages and files would look real to whoever gets them. */
export function assertNotTraining(page: Document): void {
  if (page.documentElement.dataset.training) throw failure('training.staysHere')
}
