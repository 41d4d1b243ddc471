/**
 * Holds application menus as plain objects that can be searched and clicked but are not drawn.
 * `Menu.buildFromTemplate` and the constructor of `MenuItem` call each other, so a nested template
 * becomes a tree of menus. Defaults are settled once, when an item is made.
 */
type Template = Electron.MenuItemConstructorOptions

/** An item as data; a click runs what the application gave it. */
export class MenuItem {
  readonly id?: string
  readonly label: string
  readonly type: NonNullable<Template['type']>
  readonly role?: Template['role']
  readonly sublabel?: string
  readonly toolTip?: string
  readonly accelerator?: Template['accelerator']
  readonly submenu?: Menu
  enabled: boolean
  visible: boolean
  checked: boolean

  constructor(private readonly template: Template) {
    const { submenu } = template
    this.id = template.id
    this.label = template.label ?? template.role ?? ''
    this.type = template.type ?? (submenu ? 'submenu' : 'normal')
    this.role = template.role
    this.sublabel = template.sublabel
    this.toolTip = template.toolTip
    this.accelerator = template.accelerator
    // An array is built into a menu of its own; a finished `Menu` is kept as the same object.
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as Menu | undefined)
    this.enabled = template.enabled ?? true
    this.visible = template.visible ?? true
    this.checked = template.checked ?? false
  }

  click(): void {
    // The handler gets this item, no window and an empty event, so it can't rely on the last two.
    this.template.click?.(this as never, undefined, {} as never)
  }
}

export class Menu {
  static #application: Menu | null = null

  static buildFromTemplate(template: (Template | MenuItem)[]): Menu {
    // The whole level is checked before any item is built. An empty label passes, since only
    // `undefined` counts as missing; deeper levels are checked when their own menus are built.
    if (!template.every((item) => item.label !== undefined || item.role || item.type === 'separator'))
      throw new TypeError('Invalid template for MenuItem: must have at least one of label, role or type')
    const menu = new Menu()
    for (const item of template) menu.append(item instanceof MenuItem ? item : new MenuItem(item))
    return menu
  }

  static setApplicationMenu(menu: Menu | null): void {
    Menu.#application = menu
  }

  static getApplicationMenu(): Menu | null {
    return Menu.#application
  }

  readonly items: MenuItem[] = []

  /** The host draws no menus. */
  popup(_options?: { window?: unknown }): void {}

  append(item: MenuItem): void {
    this.items.push(item)
  }

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      // An item's submenu is searched before the next item, so with duplicate ids the first in
      // reading order wins.
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id)
      if (found) return found
    }
    return null
  }
}
