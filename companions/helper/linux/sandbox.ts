import { readFile } from 'node:fs/promises'

/** The Flatpak that a process runs in. */
interface Sandbox {
  /** As the application is known to the system, for example "org.gnome.gedit". */
  application: string
  /** Another one for each start. */
  instance: string
}

export async function sandboxOf(pid: number): Promise<Sandbox | null> {
  const about = await readFile(`/proc/${pid}/root/.flatpak-info`, 'utf8').catch(() => '')
  const application = /^name=(.+)$/m.exec(about)?.[1]
  const instance = /^instance-id=(.+)$/m.exec(about)?.[1]
  return application && instance ? { application, instance } : null
}

/** Whether two processes are one program: from a sandbox, a proxy speaks for it on the buses of the desktop. */
export async function areOneProgram(one: number | null, other: number): Promise<boolean> {
  if (one === null || one === other) return one === other
  const [here, there] = await Promise.all([sandboxOf(one), sandboxOf(other)])
  return here !== null && here.instance === there?.instance
}
