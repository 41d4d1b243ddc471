/** What this process has sent to the speech service since it started, retries included. */
export const traffic = { requests: 0, bytes: 0 }

export function countTraffic(bytes: number): void {
  traffic.requests += 1
  traffic.bytes += bytes
}
