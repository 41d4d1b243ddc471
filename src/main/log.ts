// A terminal that has closed must not end the application.
process.stdout.on('error', () => {})

export function log(line: string): void {
  process.stdout.write(`[ravvel] ${line}\n`)
}
