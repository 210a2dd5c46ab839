// The companion's menu, over itself and at its icon among the system's.
import { app, Menu, nativeImage, Tray, type BrowserWindow } from 'electron';
import { COMPANION_SIZES, type CompanionSize } from './placement.ts';

const sizeNames: Record<CompanionSize, string> = { 170: '小', 220: '中', 280: '大' };

interface MenuOptions {
  /** As it is now. */
  state: () => { enabled: boolean; size: CompanionSize };
  openOwner: () => void;
  toggle: () => void;
  resize: (size: CompanionSize) => void;
}

export function companionMenu({ state, openOwner, toggle, resize, picture }: MenuOptions & { picture: string }) {
  const menu = () => {
    const { enabled, size } = state();
    return Menu.buildFromTemplate([
      { label: '打开 Brivora', click: openOwner },
      { label: enabled ? 'Hide pet' : 'Show pet', click: toggle },
      {
        label: '大小',
        submenu: COMPANION_SIZES.map((choice) => ({
          label: sizeNames[choice],
          type: 'radio' as const,
          checked: choice === size,
          click: () => resize(choice),
        })),
      },
      { type: 'separator' },
      { label: '退出 Brivora', click: () => app.quit() },
    ]);
  };
  const tray = new Tray(nativeImage.createFromPath(picture).resize({ width: 22, height: 22 }));
  tray.setToolTip('Brivora · Nerith');
  // Linux opens the menu that an icon has by itself, and knows no other way.
  const opensItself = process.platform === 'linux';
  const popUp = () => tray.popUpContextMenu(menu());
  if (!opensItself) tray.on('click', popUp).on('right-click', popUp);
  const refresh = () => {
    if (opensItself) tray.setContextMenu(menu());
  };
  refresh();
  return {
    popUpOver: (window: BrowserWindow) => menu().popup({ window }),
    /** To be called when the state has changed. */
    refresh,
    remove: () => tray.destroy(),
  };
}
