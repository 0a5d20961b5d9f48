interface Outcome {
  title: string;
  line: string;
}

/** What the browser's tab says after a Google sign-in. */
export const OAUTH_TEXTS = {
  en: {
    signedIn: {
      title: "You're in",
      line: 'Murvo has your account. Back to the app — this tab can be closed.',
    },
    cancelled: {
      title: 'Sign-in cancelled',
      line: 'Nothing was changed. You can close this tab and try again in Murvo.',
    },
  },
  ru: {
    signedIn: {
      title: 'Готово',
      line: 'Murvo получил ваш аккаунт. Возвращайтесь в приложение — вкладку можно закрыть.',
    },
    cancelled: {
      title: 'Вход отменён',
      line: 'Ничего не изменилось. Закройте вкладку и попробуйте снова в Murvo.',
    },
  },
  hy: {
    signedIn: {
      title: 'Պատրաստ է',
      line: 'Murvo-ն ստացավ ձեր հաշիվը։ Վերադարձեք ծրագիր — այս ներդիրը կարող եք փակել։',
    },
    cancelled: {
      title: 'Մուտքը չեղարկվեց',
      line: 'Ոչինչ չի փոխվել։ Փակեք ներդիրը և կրկին փորձեք Murvo-ում։',
    },
  },
  es: {
    signedIn: {
      title: 'Listo',
      line: 'Murvo ya tiene tu cuenta. Vuelve a la app: puedes cerrar esta pestaña.',
    },
    cancelled: {
      title: 'Inicio cancelado',
      line: 'No se cambió nada. Cierra la pestaña e inténtalo de nuevo en Murvo.',
    },
  },
  fr: {
    signedIn: {
      title: "C'est fait",
      line: "Murvo a votre compte. Retournez dans l'app — cet onglet peut être fermé.",
    },
    cancelled: {
      title: 'Connexion annulée',
      line: "Rien n'a changé. Fermez l'onglet et réessayez dans Murvo.",
    },
  },
  de: {
    signedIn: {
      title: 'Fertig',
      line: 'Murvo hat dein Konto. Zurück zur App — dieser Tab kann geschlossen werden.',
    },
    cancelled: {
      title: 'Anmeldung abgebrochen',
      line: 'Nichts wurde geändert. Schließe den Tab und versuche es erneut in Murvo.',
    },
  },
  it: {
    signedIn: {
      title: 'Fatto',
      line: "Murvo ha il tuo account. Torna all'app: questa scheda può essere chiusa.",
    },
    cancelled: {
      title: 'Accesso annullato',
      line: 'Non è stato modificato nulla. Chiudi la scheda e riprova in Murvo.',
    },
  },
  ja: {
    signedIn: {
      title: '完了',
      line: 'Murvo がアカウントを受け取りました。アプリに戻ってください。このタブは閉じて構いません。',
    },
    cancelled: {
      title: 'サインインを中止しました',
      line: '何も変更されていません。タブを閉じて Murvo でもう一度お試しください。',
    },
  },
  ko: {
    signedIn: {
      title: '완료',
      line: 'Murvo가 계정을 받았습니다. 앱으로 돌아가세요. 이 탭은 닫아도 됩니다.',
    },
    cancelled: {
      title: '로그인이 취소되었습니다',
      line: '변경된 것은 없습니다. 탭을 닫고 Murvo에서 다시 시도하세요.',
    },
  },
  zh: {
    signedIn: { title: '完成', line: 'Murvo 已获取你的账号。回到应用即可，本标签页可以关闭。' },
    cancelled: { title: '已取消登录', line: '没有任何改动。关闭本标签页，回到 Murvo 再试一次。' },
  },
} satisfies Record<string, { signedIn: Outcome; cancelled: Outcome }>;
