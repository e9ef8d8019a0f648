/*
 * Holds the English texts of the interface as one constant table from key to text, with no
 * functions and no state. The keys come from the Korean catalogue through a type-only import,
 * which is erased when the code is compiled, so loading this table does not load the Korean one. A
 * new text therefore starts with its key there and gets its English wording here. Nothing in the
 * table fills in the words in braces: the texts leave here with placeholders such as {v} or {name}
 * still in them.
 */
import type { TextKey } from './korean.ts';

/**
 * The mapped type ties this table to TextKey: a key left out, or one that TextKey does not have,
 * is a compile error. Values are checked only as strings, so a misspelt or dropped placeholder
 * such as {titleMax} compiles; keep the names in braces when rewording. Some texts quote the label
 * of another entry and have to change with it: 'desktop.update.noticeHint' quotes "Update notices"
 * from 'common.update.notify', 'desktop.win.bug.none' quotes "New bug report…" from
 * 'desktop.win.bug.newReport', and the Ollama texts name [Check again] from
 * 'desktop.win.ollama.recheck'.
 */
export const englishCatalogue: { readonly [key in TextKey]: string } = {
  'common.state.loading': 'Loading…',
  'common.state.empty.title': 'Nothing here yet',
  'common.state.empty.description': 'New items will appear here.',
  'common.state.error.title': 'Something went wrong',
  'common.state.error.description': 'Please try again in a moment.',
  'common.state.error.retry': 'Try again',
  'common.state.offline.title': 'No internet connection',
  'common.state.offline.description': 'This will continue automatically once you are connected.',
  'common.state.forbidden.title': 'You do not have access to this',
  'common.state.forbidden.description': 'Ask your administrator if you need access.',

  'common.connection.status.connecting': 'Connecting…',
  'common.connection.status.reconnecting': 'Reconnecting…',
  'common.connection.status.offline': 'No internet — will reconnect automatically',
  'common.connection.status.connected': 'Connected',

  'common.notification.denied.message': 'Notifications are off. You can turn them on in the system settings.',
  'common.notification.denied.openSettings': 'Open system settings',

  'common.settings.title': 'Settings',
  'common.settings.version': 'Version {v}',
  'common.settings.back': 'Back',
  'common.settings.account.name': 'Name',
  'common.settings.account.loginId': 'Login ID',
  'common.settings.account.email': 'Email',
  'common.settings.account.org': 'Affiliation',
  'common.settings.about.privacyPending': 'Coming soon',

  'common.update.title': 'Updates',
  'common.update.checking': 'Checking for a new version…',
  'common.update.available': 'A new version is available: {v}',
  'common.update.ready': 'A new version is ready to install: {v}',
  'common.update.failed': 'Could not check for a new version.',
  'common.update.upToDate': 'You have the latest version.',
  'common.update.openDownload': 'Open the download page',
  'common.update.autoDownload': 'Download new versions automatically',
  'common.update.autoInstall': 'Install new versions automatically',
  'common.update.notify': 'Update notices',
  'common.update.notify.hint': 'Tells you when there is a new version.',
  'common.update.current': 'Current version: {v}',
  'common.update.check': 'Check for a new version',

  'common.account.title': 'Account',
  'common.account.personal': 'Personal',
  'common.account.organization': 'Organization',
  'common.account.logout': 'Sign out',
  'common.account.logout.confirm.title': 'Sign out?',
  'common.account.logout.confirm.message': 'This ends the sign-in on this device and on the server.',

  'common.login.title': 'Sign in',
  'common.login.subtitle': 'Sign in to continue.',
  'common.login.button': 'Sign in',
  'common.login.signup': 'Sign up',
  'common.login.afterSignup': 'Sign in once you have finished signing up.',
  'common.login.envPersonal': 'Personal',
  'common.login.envOrg': 'Organization',
  'common.login.envDev': 'Development',
  'common.login.working': 'Signing in…',
  'common.login.noRealm': 'Found nowhere to sign in. Reinstall the app or ask your administrator.',
  'common.login.error.generic': 'Could not sign in. Please try again in a moment.',
  'common.login.error.network': 'Check your internet connection.',
  'common.login.error.unreachable':
    'Could not reach the server. Will try again automatically once connected.',
  'common.login.error.cancelled': 'Sign-in was cancelled.',

  'common.support.title': 'Support',
  'common.support.report': 'Report or suggest',
  'common.support.form.title': 'Report or suggest',
  'common.support.form.kind': 'Type',
  'common.support.form.kind.bug': 'Bug',
  'common.support.form.kind.suggestion': 'Suggestion',
  'common.support.form.message': 'Details',
  'common.support.form.message.hint': 'Tell us what you were doing and what happened.',
  'common.support.form.attach': 'Attach a file',
  'common.support.form.autoInfo': 'The app version and operating system are sent along.',
  'common.support.form.send': 'Send',
  'common.support.form.sent': 'Sent. Thank you for telling us.',
  'common.support.form.failed': 'Could not send it. Please try again in a moment.',

  'common.about.title': 'About',
  'common.about.version': 'Version',
  'common.about.licenses': 'Open-source licenses',
  'common.about.privacy': 'Privacy policy',

  'common.dialog.cancel': 'Cancel',
  'common.dialog.confirm': 'OK',

  'desktop.dialog.close': 'Close',

  'desktop.gitlab.retry': 'Try again',
  'desktop.gitlab.unreachable': 'Cannot reach GitLab. Check the network and try again.',

  'desktop.ollama.recheck': 'Check again',
  'desktop.ollama.unreachable': 'Cannot reach the Ollama server. Check that it is running.',

  'desktop.bug.submitted': '{kind} reported and received ({status})',
  'desktop.bug.kind': 'Type',
  'desktop.bug.product': 'Category',
  'desktop.bug.titleLabel': 'Title',
  'desktop.bug.counts': 'Title {title}/{titleMax} · Details {body}/{bodyMax}',
  'desktop.bug.heading': 'Bug reports',
  'desktop.bug.refresh': 'Refresh',
  'desktop.bug.fromFile': 'From a file…',
  'desktop.bug.send': 'Send…',
  'desktop.bug.sendNow': 'Send',
  'desktop.bug.back': 'Go back',
  'desktop.bug.sendFailed': 'Could not send it: {why}',
  'desktop.bug.confirmWarn': '⚠ Looks like a secret: {hints}. If you are not sure, go back and remove it.',
  'desktop.bug.loading': 'Loading…',
  'desktop.bug.unreachable': 'Cannot reach the bug board. Please try again shortly.',
  'desktop.bug.imageCount': '{n}',
  'desktop.bug.col.title': 'Title',
  'desktop.bug.col.kind': 'Type',
  'desktop.bug.col.status': 'Status',
  'desktop.bug.col.attachments': 'Attachments',

  'desktop.update.lineDev': 'Development build',
  'desktop.update.lineRelease': 'Release build',
  'desktop.update.recheck': 'Check again',
  'desktop.update.install': 'Install and restart',
  'desktop.update.installVersion': 'Install {v} and restart',
  'desktop.update.runningBlock': 'Cannot install during a run. Install once the run has ended.',
  'desktop.update.noticeHint':
    'Checks for a new version at start and every 6 hours. Turn this off with "Update notices" in the About tab.',
  'desktop.update.installHint':
    'Installing downloads and verifies the new version, replaces this app and restarts it.',
  'desktop.update.notice': '{text} (current {current})',
  'desktop.update.downloading': 'Downloading…',
  'desktop.update.verifying': 'Verifying…',
  'desktop.update.restarting': 'Restarting with {v}…',
  'desktop.update.err.badBuildVersion': 'Cannot check for updates with the version of this build ({v}).',
  'desktop.update.err.noReleaseSource': 'This build has no update address.',
  'desktop.update.err.noSource':
    'This build has no update address. Put a Nexus address into update.nexusURL of the settings file.',
  'desktop.update.err.moveFailed': 'Cannot move to {name}: {cause}',
  'desktop.update.err.downloadFailed': 'Could not download it: {cause}. The current version is unchanged.',
  'desktop.update.err.hashMismatch': 'The SHA-256 of the downloaded file does not match',
  'desktop.update.err.connect': 'Could not reach the update server ({cause})',
  'desktop.update.err.lineMissing': 'The server has no {line} yet',
  'desktop.update.err.serverStatus': 'The update server answered {status}',
  'desktop.update.err.fileFailed': 'Could not get {name} ({status})',
  'desktop.update.err.versionRead': 'Cannot read the version on the update server ({what}: "{shown}")',
  'desktop.update.err.notLine': 'not a version of the {line}',
  'desktop.update.err.notVersion': 'not a version',
  'desktop.update.err.insecureOrgUrl':
    'Did not update because the update address in the organization key file is not https. To use http, the administrator has to allow it in the key file.',
  'desktop.update.err.insecureRedirect':
    'Refused because the update server tried to redirect from https to http. The current version is unchanged.',

  'desktop.account.name': 'Name',
  'desktop.account.username': 'ID',
  'desktop.account.email': 'Email',
  'desktop.account.kind': 'Account type',
  'desktop.account.keyExpires': 'Model key expires',
  'desktop.account.defaultModel': 'Default model',
  'desktop.account.modelCountLabel': 'Available models',
  'desktop.account.modelCountValue': '{n}',
  'desktop.account.safeStorageUnavailable':
    'Sign-in data cannot be stored safely. The encryption (DPAPI) of this Windows account is not available, so sign-ins are not kept and may fail. Check that the app runs under the user account that is signed in to Windows.',
  'desktop.account.pending.title': 'Waiting for approval',
  'desktop.account.pending.recheck': 'Check again',
  'desktop.account.pending.signOut': 'Sign out',
  'desktop.account.pending.stillPending': 'Not approved yet. You can use it once the administrator approves.',

  'desktop.server.unreachable': 'Cannot reach the server. Check the network and the state of the server.',
  'desktop.server.retry': 'Try again',

  'desktop.models.staleNotice': 'Could not check with the server; using the saved list.',

  'desktop.chat.pseudoToolCall':
    'The model wrote its tool call as text instead of making it. Check that this model supports tool calls.',
  'desktop.chat.toolsNotSupported': 'This server connection does not support tools.',
  'desktop.chat.sessionRefreshed':
    'The way to connect to the server has changed and a new connection was set up. Please restart the app.',
  'desktop.chat.rateLimited':
    'The model usage limit has been reached. Please try again in a moment or choose another model.',

  'desktop.settings.sessionRemoteLabel': 'Sessions on other PCs',
  'desktop.settings.sessionRemoteDetail':
    'Turn this on to use sessions on other PCs. While it is off, messages stay within this PC and nothing connects to another one. Only the user settings and the administrator settings can turn it on',
  'desktop.settings.tab.account': 'Account',
  'desktop.settings.tab.general': 'General',
  'desktop.settings.tab.font': 'Fonts',
  'desktop.settings.tab.models': 'Models',
  'desktop.settings.tab.permissions': 'Permissions',
  'desktop.settings.tab.mcp': 'MCP',
  'desktop.settings.tab.webSearch': 'Web search',
  'desktop.settings.tab.agents': 'Agents',
  'desktop.settings.tab.hooks': 'Hooks',
  'desktop.settings.tab.workflow': 'Workflow',
  'desktop.settings.tab.usage': 'Usage records',
  'desktop.settings.tab.about': 'About',

  'desktop.permission.webfetchPrivate':
    'This connects to a private or internal address (this computer or the company network). What it fetches goes to the model, and a prompt injection could use it to leak internal information. Allow only addresses you have checked yourself. The default is to deny',

  'desktop.win.send.queued':
    'Waiting ({n}) — will be sent once, automatically, when connected within 10 minutes',
  'desktop.win.send.uncertain':
    'The connection broke before an answer came, so it is unknown whether the server got the message. It will not be sent again automatically; check the conversation and send it again if needed.',
  'desktop.win.send.expired':
    'There was no connection for more than 10 minutes, so {n} waiting messages were not sent.',
  'desktop.win.send.full':
    'Too many messages are waiting, so this one was not added. Send it again once you are connected.',
  'desktop.win.send.dropped': '{n} waiting messages were not sent.',
  'desktop.win.send.resendFailed':
    'Could not send a waiting message. It will not be sent again automatically.',

  'desktop.win.update.noticeDownloaded': '{text} (current {current}) — already downloaded',
  'desktop.win.update.downloadingMb': 'Downloading… {mb} MB',
  'desktop.win.update.err.notPackaged': 'Updates work only in an installed copy.',
  'desktop.win.update.err.installerNotReady': 'Could not get ready to start the installer',
  'desktop.win.update.err.appSignature': 'Could not verify the signature of this app ({status})',
  'desktop.win.update.err.noSignedInstaller': 'sha256sums.txt lists no signed installer for {arch}',
  'desktop.win.update.err.noInstaller': 'sha256sums.txt lists no installer for {arch}',
  'desktop.win.update.err.publisherMismatch':
    'The installer is not signed by the publisher of this app ({status})',
  'desktop.win.update.err.badSignature': 'The signature of the installer is not valid ({status})',
  'desktop.win.update.err.timeout': 'timed out',
  'desktop.win.update.err.noAnswer': 'The server did not answer in time',
  'desktop.win.update.err.sumsSigInvalid': 'Not installing: the signature of the installer list is not valid',
  'desktop.win.update.err.sumsSigMissing':
    'Not installing: the signature file (sha256sums.txt.sig) is missing',
  'desktop.win.update.err.fileTooBig': '{name} is too large',
  'desktop.win.update.err.fileStalled': 'The server stopped answering while sending {name}',
  'desktop.win.update.installIncomplete':
    'The automatic installation started at the last exit did not finish. Please install again from the update window.',

  'desktop.win.settings.autoDownload.detail':
    'Only in development builds. Downloads and verifies the installer as soon as a new version is known (recommended). Install it with the button in the update section, or turn on "Install new versions automatically"',
  'desktop.win.settings.autoInstall.detail':
    'Only in development builds. Installs the downloaded new version when you close the app (without restarting it). Off by default. Windows may ask for permission to install',
  'desktop.win.settings.notify.detail':
    'Checks for a new version at start and every 6 hours and tells you in the toolbar and with a system notification. Clicking the notification opens the update window',
  'desktop.win.settings.unreadable': 'Nothing runs because the settings file cannot be read. File: {file}',
  'desktop.win.settings.card.signedOut': 'Not signed in',
  'desktop.win.settings.about.privacyOpen': 'Open',

  'desktop.win.account.signIn': 'Sign in',
  'desktop.win.account.signInServer': 'Sign in to {name}',
  'desktop.win.account.noLoginConfig': 'This build has no sign-in settings.',
  'desktop.win.account.signedOut': 'You are not signed in.',
  'desktop.win.account.restoring': 'Restoring the sign-in of your {name} account…',
  'desktop.win.account.starting': 'Starting the sign-in to {name}…',
  'desktop.win.account.codeStatus':
    'Enter the code below in the browser and finish signing in. This window then changes by itself.',
  'desktop.win.account.address': 'Address',
  'desktop.win.account.openBrowser': 'Open the browser',
  'desktop.win.account.signedInAs': 'Signed in with your {name} account.',
  'desktop.win.account.keyExpiresValue': '{time} (renewed automatically before that)',
  'desktop.win.account.switchTo': 'Switch to the {name} account',
  'desktop.win.account.busy': 'Not available during a run. Do this once the run has ended.',
  'desktop.win.account.unreachable':
    'Cannot reach the server. Check the network and the state of the server.',
  'desktop.win.account.pending.status': 'Waiting for approval — available once the administrator approves.',
  'desktop.win.account.pending.recheck': 'Check again',
  'desktop.win.account.loggingOut': 'Signing out…',

  'desktop.win.bug.image.unusable': 'Cannot use this image: {why}',
  'desktop.win.bug.image.unreadable': 'Could not read the image',
  'desktop.win.bug.titlePlaceholder': 'Title: one line, up to {max} characters',
  'desktop.win.bug.bodyLabel': 'Details',
  'desktop.win.bug.bodyPlaceholder': 'What went wrong, steps to repeat it, what you expected',
  'desktop.win.bug.secretWarn': '⚠ Looks like a secret: {hints}',
  'desktop.win.bug.imagesMax': 'Up to {max} screenshots',
  'desktop.win.bug.captureFailed': 'Could not capture the screen',
  'desktop.win.bug.shotAlt': 'Screenshot {n}',
  'desktop.win.bug.remove': 'Remove',
  'desktop.win.bug.count': '{n}',
  'desktop.win.bug.intro':
    'Reports bugs in the oru Windows app and other oru products to the oru developers. Here you also see the state of your reports and notes on them.',
  'desktop.win.bug.mine': 'My reports',
  'desktop.win.bug.none': 'No reports yet. Use "New bug report…" to send one.',
  'desktop.win.bug.col.product': 'Category',
  'desktop.win.bug.col.created': 'Created',
  'desktop.win.bug.col.updated': 'Updated',
  'desktop.win.bug.note': 'Note: {note}',
  'desktop.win.bug.newReport': 'New bug report…',
  'desktop.win.bug.newHeading': 'New bug report',
  'desktop.win.bug.shotsHeading': 'Screenshots {n}/{max}',
  'desktop.win.bug.captureNow': 'Capture this window',
  'desktop.win.bug.shotsHelp':
    'Paste PNG, JPEG or WebP images (Ctrl+V) or choose files. Images over 1 MiB are made smaller. Keep tokens, passwords, internal addresses and personal data out of the text and the pictures.',
  'desktop.win.bug.sendTitle': 'Asks once more before sending (Ctrl+Enter)',
  'desktop.win.bug.confirmHeading': 'Send this report?',
  'desktop.win.bug.summary':
    'Type: {kind}\nCategory: {product} ({code})\nTitle: {title}\nDetails: {chars} characters · {n} screenshots',
  'desktop.win.bug.confirmNote':
    'Check that the screenshots show no secrets and no personal data of others. The app version and operating system are sent along.',
  'desktop.win.bug.busy': 'Working…',
  'desktop.win.bug.kindBug': 'Bug',
  'desktop.win.bug.kindProposal': 'Suggestion',

  'desktop.win.gitlab.unreachable': 'Cannot reach GitLab. Check the network and try again.',

  'desktop.win.models.staleNotice': 'Could not check with the server; using the saved list.',

  'desktop.win.ollama.notFound':
    '{name} wrapper: cannot find the {cli} CLI in PATH. Install it, then press [Check again].',
  'desktop.win.ollama.versionFailed':
    '{name} wrapper: `{cli} --version` failed. Check the CLI, then press [Check again].',
  'desktop.win.ollama.unreachable':
    '{name} wrapper: cannot reach the Ollama server. Check that it is running, then press [Check again].',
  'desktop.win.ollama.noModels':
    '{name} wrapper: the Ollama server has no models. Get a model, then press [Check again].',
  'desktop.win.ollama.shimOnly':
    '{name} wrapper: found {found}, but not the {cli}.exe it starts. Reinstall {cli}, then press [Check again].',
  'desktop.win.ollama.recheck': 'Check again',

  'desktop.win.app.name': 'oru',
};
