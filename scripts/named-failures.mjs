// Electron's installer says of any address that it can't reach "fetch failed" alone. This stands before it, and says why.
const { fetch } = globalThis

globalThis.fetch = async (address, options) => {
  try {
    return await fetch(address, options)
  } catch (error) {
    const { code, message } = error.cause ?? error
    throw new Error(`${new URL(address).host} can’t be reached: ${code ?? message}`)
  }
}
