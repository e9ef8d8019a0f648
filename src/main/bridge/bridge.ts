import { buildDesktopApi, type DesktopApi, type Transport } from '../../shared/messages/desktop-api.ts';

const scope = globalThis as { __oruTransport?: Transport; oru?: DesktopApi };

if (scope.__oruTransport) {
  // This shell has put its own transport in place; the page must not reach past the API object.
  const transport = scope.__oruTransport;
  delete scope.__oruTransport;
  scope.oru = buildDesktopApi(transport);
} else {
  const { contextBridge, ipcRenderer, webUtils } = require('electron') as typeof import('electron');
  const api = buildDesktopApi({
    call: (path, args) => ipcRenderer.invoke(path, ...args),
    send: (path, args) => ipcRenderer.send(path, ...args),
    // Neither the event nor the renderer object may reach the page: both can send on any channel.
    listen: (path, listener) => {
      ipcRenderer.on(path, (_event, ...args) => listener(...args));
    },
    pathOf: async file => {
      try {
        return webUtils.getPathForFile(file as File);
      } catch {
        // It is no file.
        return '';
      }
    },
  });
  contextBridge.exposeInMainWorld('oru', api);
}
