/** What is missing for a file or folder that could not be read, and what to do. Its path follows. */
const advice = {
  'trusted_folders.json':
    '신뢰한 폴더의 목록을 읽을 수 없어 폴더를 다시 묻습니다. 이 파일을 고치거나 지우세요',
  'agreed_settings.json': '폴더 설정에 동의한 기록을 읽을 수 없어 다시 묻습니다. 이 파일을 고치거나 지우세요',
  // It is written anew, unless something is in the way.
  'preferences.json': '창 설정을 읽을 수 없어 기본값으로 시작했습니다. 다음에도 그러면 이 파일을 지우세요',
  'meta.json':
    '읽을 수 없는 세션이 있어 목록에서 뺐습니다. 이 파일을 되돌리거나, 파일이 있는 폴더를 다른 곳으로 옮기세요',
  sessions:
    '세션 폴더를 읽을 수 없어 지난 세션이 보이지 않습니다. 권한을 고치거나 다른 곳으로 옮긴 뒤 oru를 다시 시작하세요',
};

/** Tells of each file and folder once. */
export function unreadFileNotices(tell: (text: string) => void): (paths: string[]) => void {
  const told = new Set<string>();
  return paths => {
    const news = paths.filter(path => !told.has(path));
    for (const [name, text] of Object.entries(advice)) {
      const unread = news.filter(path => path.split(/[\\/]/).at(-1) === name);
      if (unread.length > 0) tell(`${text}: ${unread.join(', ')}`);
    }
    for (const path of news) told.add(path);
  };
}
