/** An event that a listener may refuse. */
export function refusable<Details extends object>(details?: Details) {
  const event = {
    defaultPrevented: false,
    preventDefault() {
      event.defaultPrevented = true
    },
    ...(details as Details),
  }
  return event
}
