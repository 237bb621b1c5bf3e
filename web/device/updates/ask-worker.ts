/** Returns undefined if the worker is of an older release that doesn't know the question, or too slow. */
export async function askWorker(worker: ServiceWorker, type: string, timeoutMs: number): Promise<unknown> {
  const { port1, port2 } = new MessageChannel()
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    return await new Promise((resolve) => {
      timer = setTimeout(resolve, timeoutMs)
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
