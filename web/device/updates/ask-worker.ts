/** What the offline worker answers; nothing where it is of a release that doesn't know the question, or takes too long. */
export async function askWorker(worker: ServiceWorker, type: string, patience: number): Promise<unknown> {
  const { port1, port2 } = new MessageChannel()
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    return await new Promise((resolve) => {
      timer = setTimeout(resolve, patience)
      port1.onmessage = ({ data }) => resolve(data)
      worker.postMessage({ type }, [port2])
    })
  } catch {
    return undefined
  } finally {
    clearTimeout(timer)
    port1.close()
  }
}
